/** The rest screen is still to come. Its settings are ready, and shown as soon as this says so. */
export const hasRestScreen = false as boolean;
