import type { ChatApi } from '../../../shared/channels/pages.ts';

/** The way to everything outside of this page. */
export const chatApi = window.api as ChatApi;
