import { assertBundledAssetPath } from '../../../shared/characterResources/assets.ts';

/** Pictures of the two extras lie in their plugins; all others lie beside the page. */
const pluginPictures: [RegExp, pluginId: string][] = [
  [/^assets\/characters\/(mossbell|brindel)\/(rest-screen|football)\/[a-z0-9-]+\.png$/, 'builtin.rest-screen'],
  [/^assets\/pet-(dizzy|shake|shot-put)\/[a-z0-9-]+\.png$/, 'builtin.interaction-packs'],
];

export function resolveBundledAssetUrl(
  path: string,
  mode: 'document-relative' | 'root-relative' = 'document-relative',
): string {
  assertBundledAssetPath(path);
  const [, pluginId] = pluginPictures.find(([pattern]) => pattern.test(path)) ?? [];
  if (pluginId) return `vantrel-plugin-asset://${pluginId}/${path}`;
  return mode === 'document-relative' ? `./${path}` : `/${path}`;
}

/** Where files can be dropped on the character: its box without a margin. */
export function dropTargetInnerRect({ left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>) {
  const inset = Math.min(24, 0.16 * width, 0.16 * height);
  return {
    x: Math.round(left + inset),
    y: Math.round(top + inset),
    width: Math.round(width - 2 * inset),
    height: Math.round(height - 2 * inset),
  };
}
