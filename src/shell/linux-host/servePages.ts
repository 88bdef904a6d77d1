import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import Soup from 'gi://Soup?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';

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

/** Answers a page's request with a file of the folder. Names that lead out of it are not found. */
export function servePages(root: string): (request: WebKit2.URISchemeRequest) => void {
  const folder = Gio.File.new_for_path(GLib.canonicalize_filename(root, null));
  return (request) => {
    try {
      const file = folder.resolve_relative_path(`.${request.get_path()}`);
      if (!file.has_prefix(folder)) throw new Error('outside of the pages');
      const size = file.query_info('standard::size', Gio.FileQueryInfoFlags.NONE, null).get_size();
      const response = new WebKit2.URISchemeResponse({ stream: file.read(null), stream_length: size });
      response.set_status(200, null);
      response.set_content_type(types[file.get_basename().split('.').pop() ?? ''] ?? 'application/octet-stream');
      response.set_http_headers(new Soup.MessageHeaders(Soup.MessageHeadersType.RESPONSE));
      request.finish_with_response(response);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      request.finish_error(new GLib.Error(Gio.io_error_quark(), Gio.IOErrorEnum.NOT_FOUND, reason));
    }
  };
}
