import { text } from 'node:stream/consumers';
import { fromBufferPromise } from 'yauzl';
import { AdapterError } from '../adapterError.ts';

const descriptionName = 'META-INF/plugin.xml';
const descriptionLimit = 65_536;

/** Version in the plugin's own description. Null if there is none. */
export async function readPluginVersion(archive: Buffer): Promise<string | null> {
  const description = await readZipEntryText(archive, descriptionName);
  return /<version>\s*([^<]{1,80})\s*<\/version>/.exec(description)?.[1]?.trim() || null;
}

async function readZipEntryText(archive: Buffer, name: string): Promise<string> {
  const zip = await fromBufferPromise(archive);
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName !== name) continue;
    if (entry.uncompressedSize > descriptionLimit) throw new AdapterError('JetBrains plugin.xml is too large');
    // Rejects if the entry is larger than it declares.
    return text(await zip.openReadStreamPromise(entry));
  }
  throw new AdapterError(`${name} is missing`);
}
