/*
 * Tests the archive reader against real ZIP files, most of which break one rule each. They are
 * built with yazl, in some cases altered byte by byte, written to one shared path and read back,
 * and the refusal is compared by its code.
 */
import { execFileSync } from 'node:child_process';
import { symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterAll, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { readPluginArchive } from './archive.ts';
import { archivePackage } from './packing.ts';

const folder = temporaryFolder({ until: afterAll });
const archive = join(folder, 'one.vantrel-plugin');

const files = [
  { path: 'plugin.json', bytes: Buffer.from('{}') },
  { path: 'payload/main.mjs', bytes: Buffer.from('export default {}') },
];

/**
 * `end` must follow the last entry, since it lets yazl write the directory and close the stream
 * that is collected here.
 */
function zipped(build: (zip: ZipFile) => void): Promise<Buffer> {
  const zip = new ZipFile();
  build(zip);
  zip.end();
  return buffer(zip.outputStream);
}

/** An archive with one compressed file, whose entry in the directory was changed. */
async function misdescribed(change: (record: Buffer) => void): Promise<Buffer> {
  const bytes = await zipped((zip) => zip.addBuffer(Buffer.alloc(100, 'a'), 'payload/a'));
  // `subarray` shares its memory with `bytes`, so writing to the record changes the archive. The
  // signature marks the first record of the central directory, and the offsets in the table below
  // count from there.
  change(bytes.subarray(bytes.indexOf('PK\x01\x02')));
  return bytes;
}

/**
 * Gives the unpacked files if the archive is accepted, which the first test makes use of.
 */
async function refusalOf(bytes: Buffer): Promise<unknown> {
  writeFileSync(archive, bytes);
  return readPluginArchive(archive).catch(({ code }: { code: string }) => code);
}

test('an archive gives back what was packed', async () => {
  expect(await refusalOf(await archivePackage(files))).toEqual(files);
  // The reader accepts a path outside the usual package layout; it checks the archive, not the
  // names a package should have.
  expect(await refusalOf(await zipped((zip) => zip.addBuffer(files[1]!.bytes, 'Payload/x')))).toHaveLength(1);
});

test('the same files give the same archive in every time zone', () => {
  const program = `
    import { archivePackage } from '${join(import.meta.dirname, 'packing.ts')}';
    process.stdout.write(await archivePackage([{ path: 'a', bytes: Buffer.from('b') }]));`;
  // A process of its own for each zone, so that TZ holds from its start. ZIP times have no zone,
  // so packing by local time would give different bytes.
  const packIn = (TZ: string) =>
    execFileSync(process.execPath, ['--input-type=module', '--eval', program], { env: { ...process.env, TZ } });
  expect(packIn('Asia/Shanghai').equals(packIn('America/Los_Angeles'))).toBe(true);
});

test('only an ordinary file with the right name is opened', async () => {
  writeFileSync(archive, await archivePackage(files));
  const link = join(folder, 'link.vantrel-plugin');
  symlinkSync(archive, link);
  // The link points to a valid archive, so it is refused for being a link. `one.zip` does not
  // exist, yet the answer concerns its name, which shows that the name is checked first.
  const refused = [link, join(folder, 'gone.vantrel-plugin'), join(folder, 'one.zip')].map((path) =>
    readPluginArchive(path).catch(({ code }: { code: string }) => code),
  );
  expect(await Promise.all(refused)).toEqual(['ARCHIVE_NOT_FILE', 'ARCHIVE_NOT_FILE', 'INVALID_ARCHIVE_NAME']);
  expect(await refusalOf(Buffer.alloc(0))).toBe('ARCHIVE_TOO_LARGE');
  // Stretches the file to 75,497,473 bytes, one more than allowed, without writing that much data.
  truncateSync(archive, 72 * 1024 * 1024 + 1);
  await expect(readPluginArchive(archive)).rejects.toThrow('插件包ZIP大小无效或超过上限');
  expect(await refusalOf(Buffer.from('no archive'))).toBe('INVALID_ARCHIVE');
});

// The compressed file holds 100 bytes. Declared as 99, it overruns its buffer; declared as 101, it
// ends one byte short, hence the two different codes. The flags 0x41 include the bit for strong
// encryption, which yauzl reports with an error of its own. The 515 files have to be more than
// `maxFiles`.
test.each<[string, string, () => Promise<Buffer>]>([
  ['a folder', 'UNSAFE_ARCHIVE_ENTRY', () => zipped((zip) => zip.addEmptyDirectory('payload'))],
  ['a link', 'UNSAFE_ARCHIVE_ENTRY', () => zipped((zip) => zip.addBuffer(Buffer.from('/'), 'a', { mode: 0o120777 }))],
  [
    'a name that comes twice',
    'DUPLICATE_ARCHIVE_ENTRY',
    () => zipped((zip) => ['a', 'a'].forEach((name) => void zip.addBuffer(Buffer.from('1'), name))),
  ],
  [
    'a file too many',
    'ARCHIVE_ENTRY_LIMIT',
    () => zipped((zip) => Array.from({ length: 515 }, (_, index) => zip.addBuffer(Buffer.from('1'), `${index}`))),
  ],
  ['a locked file', 'ENCRYPTED_ARCHIVE_ENTRY', () => misdescribed((record) => record.writeUInt16LE(0x01, 8))],
  ['a well locked file', 'ENCRYPTED_ARCHIVE_ENTRY', () => misdescribed((record) => record.writeUInt16LE(0x41, 8))],
  ['a rare method', 'UNSUPPORTED_ARCHIVE_ENTRY', () => misdescribed((record) => record.writeUInt16LE(12, 10))],
  ['more than it says', 'ARCHIVE_ENTRY_LIMIT', () => misdescribed((record) => record.writeUInt32LE(99, 24))],
  ['less than it says', 'INVALID_ARCHIVE', () => misdescribed((record) => record.writeUInt32LE(101, 24))],
  ['a giant', 'ARCHIVE_ENTRY_LIMIT', () => misdescribed((record) => record.writeUInt32LE(8 * 1024 ** 2 + 1, 24))],
  ['damage', 'INVALID_ARCHIVE', () => misdescribed((record) => record.writeUInt32LE(1, 42))],
])('an archive with %s is refused', async (_, code, build) => {
  expect(await refusalOf(await build())).toBe(code);
});
