/** Where people write when something does not work. Set it before a release. */
export const supportEmail = 'support@vantrel.example';
