/** The rest screen lies over every display while the user takes a break. */
export type RestScreenState = 'inactive' | 'entering' | 'active' | 'suspended' | 'exiting';
