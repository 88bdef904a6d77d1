/** Who may import whom. Tests may import what they try. */
const code = '\\.tsx?$';
const test = '\\.test\\.tsx?$';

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
    {
      name: 'features-are-strangers',
      comment:
        'What one feature needs of another comes in as a small interface, handed over in startup. ' +
        'The calls of the windows lead to every feature.',
      severity: 'error',
      from: { path: '^src/main/([^/]+)/', pathNot: ['^src/main/(startup|ipc)/', test] },
      to: { path: '^src/main/', pathNot: ['^src/main/$1/', '^src/main/base/', '^src/main/ports/'] },
    },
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
