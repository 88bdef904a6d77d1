/** Who may import whom. Tests may import what they try. */
const code = '\\.tsx?$';
const test = '\\.(test|fixture)\\.tsx?$';

/**
 * The folders of main are rooms, and so are the folders in them. A room may use
 * what lies beside the rooms or in a `base`; what it needs of another room comes
 * in as a small interface, handed over by whoever lies above both: startup, or
 * a file of the feature itself.
 */
const strangersBelow = (depth) => ({
  name: depth === 0 ? 'features-are-strangers' : `rooms-are-strangers-${depth}`,
  comment:
    'What one room needs of another comes in as a small interface. The calls of the windows lead to every feature.',
  severity: 'error',
  from: { path: `^(src/main${'/[^/]+'.repeat(depth)})/([^/]+)/`, pathNot: ['^src/main/(startup|ipc)/', test] },
  to: { path: '^$1/[^/]+/', pathNot: ['^$1/$2/', '^$1/base/', '^src/main/ports/'] },
});

export default {
  forbidden: [
    {
      name: 'shared-stands-alone',
      comment: 'src/shared runs everywhere, so it needs nothing else of ours.',
      severity: 'error',
      from: { path: '^src/shared/', pathNot: test },
      to: { path: '^src/', pathNot: '^src/shared/' },
    },
    {
      name: 'pages-know-only-shared',
      comment: 'A page reaches the application through its bridge, never through an import.',
      severity: 'error',
      from: { path: '^src/(renderer|bridges)/', pathNot: test },
      to: { path: '^src/', pathNot: ['^src/(renderer|shared)/', '^src/bridges/'] },
    },
    {
      name: 'pages-share-through-the-kit',
      comment: 'What two pages need belongs in the kit.',
      severity: 'error',
      from: { path: '^src/renderer/src/([^/]+)/', pathNot: test },
      to: { path: '^src/renderer/src/[^/]+/', pathNot: ['^src/renderer/src/$1/', '^src/renderer/src/kit/'] },
    },
    ...[0, 1, 2].map(strangersBelow),
    {
      name: 'main-knows-only-the-contract',
      comment: 'Which desktop there is, only the entry of the program decides.',
      severity: 'error',
      from: { path: '^src/main/', pathNot: ['^src/main/index\\.ts$', test] },
      to: { path: '^src/(shell|renderer|bridges)/', pathNot: '^src/shell/desktop\\.ts$' },
    },
    {
      name: 'one-desktop-knows-gtk',
      comment: 'The host program serves the Linux desktop and nobody else.',
      severity: 'error',
      from: { path: '^src/', pathNot: ['^src/shell/linux(-host)?/', test] },
      to: { path: ['^src/shell/linux-host/', '^gi:'] },
    },
    {
      name: 'one-desktop-knows-electron',
      comment: 'Everybody else asks through the contract.',
      severity: 'error',
      from: { path: '^src/', pathNot: '^src/shell/electron/' },
      to: { path: '^(node_modules/)?electron(/|$)' },
    },
    {
      name: 'fixtures-are-for-tests',
      comment: 'What the application needs is no fixture.',
      severity: 'error',
      from: { path: '^src/', pathNot: test },
      to: { path: '\\.fixture\\.ts$' },
    },
    {
      name: 'no-circles',
      severity: 'error',
      from: {},
      to: { circular: true },
    },
    {
      name: 'nothing-missing',
      severity: 'error',
      from: { path: code, pathNot: '^src/shell/linux-host/' },
      to: { couldNotResolve: true },
    },
  ],
  options: {
    tsPreCompilationDeps: true,
    enhancedResolveOptions: { extensions: ['.ts', '.tsx', '.mjs', '.js'] },
    doNotFollow: { path: 'node_modules' },
  },
};
