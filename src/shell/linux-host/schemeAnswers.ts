import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import Soup from 'gi://Soup?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import { messageOf } from '../../shared/messageOf.ts';
import type { SchemeReply } from './protocol.ts';

/** Answers with `size` bytes of the stream, which WebKit reads piece by piece. */
export function answerWith(
  request: WebKit2.URISchemeRequest,
  stream: Gio.InputStream,
  size: number,
  { status, headers }: Omit<SchemeReply, 'body'>,
): void {
  const response = new WebKit2.URISchemeResponse({ stream, stream_length: size });
  const all = new Soup.MessageHeaders(Soup.MessageHeadersType.RESPONSE);
  for (const [name, value] of Object.entries(headers)) {
    all.append(name, value);
    if (name.toLowerCase() === 'content-type') response.set_content_type(value);
  }
  response.set_status(status, null);
  response.set_http_headers(all);
  request.finish_with_response(response);
}

/** Lets any page read pictures back from a canvas: only our own run here. */
export function answer(request: WebKit2.URISchemeRequest, { status, headers, body }: SchemeReply): void {
  const bytes = new GLib.Bytes(GLib.base64_decode(body ?? ''));
  const stream = Gio.MemoryInputStream.new_from_bytes(bytes);
  answerWith(request, stream, bytes.get_size(), {
    status,
    headers: { 'Access-Control-Allow-Origin': '*', ...headers },
  });
}

export function refuse(request: WebKit2.URISchemeRequest, error: unknown): void {
  request.finish_error(new GLib.Error(Gio.io_error_quark(), Gio.IOErrorEnum.NOT_FOUND, messageOf(error)));
}
