import { delimiter, dirname, join, resolve } from 'node:path';

export type Environment = Readonly<Record<string, string | undefined>>;

/** Variables of the pet, of its build tools and of the Node that runs it. */
const ours = /^(VANTREL_|VITE_|npm_|NODE_OPTIONS$|NODE_CHANNEL_FD$|NODE_UNIQUE_ID$)/i;
/** Variables that `npm run` adds when it starts the pet. */
const ofNpm = ['INIT_CWD', 'NODE', 'COLOR'];

/**
 * The user's own environment, for programs that the pet starts: a terminal that it opens knows nothing of the pet.
 * `switches` are the variables that make our own executable run a script.
 */
export function userEnvironment(environment: Environment, switches: readonly string[] = []): Record<string, string> {
  const manifest = environment.npm_package_json;
  const own = new Set([...switches, ...(manifest ? ofNpm : [])]);
  const isOurs = (name: string) => own.has(name) || ours.test(name);
  const mine = Object.entries(environment).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !isOurs(entry[0]),
  );
  const result = Object.fromEntries(mine);
  if (manifest) dropPrograms(result, dirname(manifest));
  return result;
}

/** `npm run` puts the programs of the project, and of every folder above it, in front of the user's. */
function dropPrograms(environment: Record<string, string>, project: string): void {
  const name = Object.keys(environment).find((name) => name.toUpperCase() === 'PATH');
  if (name === undefined) return;
  const added = new Set<string>();
  for (let folder = project; ; folder = dirname(folder)) {
    added.add(join(folder, 'node_modules/.bin'));
    if (folder === dirname(folder)) break;
  }
  const isAdded = (entry: string) => entry !== '' && (added.has(resolve(entry)) || /node-gyp-bin[\\/]?$/.test(entry));
  const kept = (environment[name] ?? '').split(delimiter).filter((entry) => !isAdded(entry));
  environment[name] = kept.join(delimiter);
}
