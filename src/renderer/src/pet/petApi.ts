import type { PetApi } from '../../../shared/channels/pages.ts';

/** The part of the preload API that this page has. */
export const petApi = window.api as PetApi;
