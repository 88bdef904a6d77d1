import type { ChatApi } from '../../../shared/channels/pages.ts';

export const chatApi = window.api as ChatApi;
