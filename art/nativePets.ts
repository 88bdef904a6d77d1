/*
 * Lists the files of each native pet as a path with a function that makes its bytes, so nothing is
 * drawn until a caller runs one of them. The manifest carries the hashes of the other three files
 * and gets them from the same makers that are yielded for those files. Both sprite sheets are kept
 * after their first rendering, so the hashes match the written bytes in whatever order the makers
 * run.
 */
import { createHash } from 'node:crypto';
import { characterOfNativePet, type NativePetId, nativePetIds } from '../src/shared/nativePets.ts';
import { defaultPetNames } from '../src/shared/values.ts';
import { spriteSheet } from './sprites.ts';

/** The packages that bring the characters into other applications. */

const version = '1.0.0';
const descriptions: Readonly<Record<NativePetId, string>> = {
  mossbell: '热热闹闹给你打气的绒绒团伙伴。',
  brindelkit: '安静陪你专注工作的莓果果伙伴。',
};

const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');
/**
 * The closing newline is part of the bytes, so the hash of `pet.json` covers it too.
 */
const json = (content: object) => Buffer.from(`${JSON.stringify(content, null, 2)}\n`);

export function* nativePetFiles(): Generator<readonly [path: string, make: () => Promise<Buffer>]> {
  for (const id of nativePetIds) {
    const character = characterOfNativePet(id);
    const about = { id, displayName: defaultPetNames[character], description: descriptions[id] };
    const web = `${id}-web-1536x1872.png`;
    const pet = async () => json({ ...about, spritesheetPath: 'spritesheet.webp' });
    const sheet = once(async () => (await spriteSheet(character)).webp({ lossless: true, effort: 6 }).toBuffer());
    const picture = once(async () => (await spriteSheet(character)).png({ compressionLevel: 9 }).toBuffer());
    const manifest = async () => {
      const drawn = await picture();
      return json({
        schemaVersion: 1,
        ...about,
        version,
        local: {
          files: [
            { name: 'pet.json', sha256: sha256(await pet()) },
            { name: 'spritesheet.webp', sha256: sha256(await sheet()) },
          ],
        },
        web: { fileName: web, sha256: sha256(drawn), sizeBytes: drawn.length },
      });
    };
    const folder = `resources/native-pets/${id}`;
    yield [`${folder}/manifest.json`, manifest];
    yield [`${folder}/local/pet.json`, pet];
    yield [`${folder}/local/spritesheet.webp`, sheet];
    yield [`${folder}/web/${web}`, picture];
  }
}

function once<Value>(make: () => Promise<Value>): () => Promise<Value> {
  let made: Promise<Value> | undefined;
  return () => {
    // Keeps the promise and not its result, so a call during the first rendering joins it. A
    // failure is kept as well: later calls reject without another try.
    made ??= make();
    return made;
  };
}
