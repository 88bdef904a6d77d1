import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import type WebKit2 from 'gi://WebKit2?version=4.1';
import { answerWith, refuse } from './schemeAnswers.ts';

const types: Record<string, string> = {
  html: 'text/html',
  js: 'text/javascript',
  css: 'text/css',
  json: 'application/json',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  ico: 'image/x-icon',
  woff2: 'font/woff2',
};

/** Answers requests of pages with files of the folder, and never with one outside of it. */
export function servePages(root: string): (request: WebKit2.URISchemeRequest) => void {
  const folder = Gio.File.new_for_path(GLib.canonicalize_filename(root, null));
  return (request) => {
    try {
      const file = folder.resolve_relative_path(`.${request.get_path()}`);
      if (!file.has_prefix(folder)) throw new Error('outside of the pages');
      const size = file.query_info('standard::size', Gio.FileQueryInfoFlags.NONE, null).get_size();
      const type = types[file.get_basename().split('.').pop() ?? ''] ?? 'application/octet-stream';
      answerWith(request, file.read(null), size, { status: 200, headers: { 'Content-Type': type } });
    } catch (error) {
      refuse(request, error);
    }
  };
}
