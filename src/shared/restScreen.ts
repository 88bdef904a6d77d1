/** The rest screen covers all displays while the user takes a break. */
export type RestScreenState = 'inactive' | 'entering' | 'active' | 'suspended' | 'exiting';
