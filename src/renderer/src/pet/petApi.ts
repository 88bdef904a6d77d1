import type { PetApi } from '../../../shared/channels/pages.ts';

/** All that this page may ask of the application. */
export const petApi = window.api as PetApi;
