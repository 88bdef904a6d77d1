import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { MemoryDesktop } from '../../shell/memory/index.ts';
import { prepareRun } from './run.ts';

test.each([
  ['from the sources with data of its own', false, './data', true],
  ['with the data of the user', false, '', false],
  ['of an installed application', true, '/data', false],
])('the switches for tests in a run %s', (_, isPackaged, VANTREL_USER_DATA_DIR, count) => {
  const desktop = new MemoryDesktop({ isPackaged });
  const environment = { VANTREL_USER_DATA_DIR, VANTREL_RENDERER_URL: 'http://localhost:5173' };
  const { isTest, testSwitches, developmentServer } = prepareRun(desktop, environment);
  expect([isTest, testSwitches === environment, developmentServer !== undefined]).toEqual([count, count, !isPackaged]);
  const userData = resolve(VANTREL_USER_DATA_DIR || `${desktop.app.getPath('appData')}/vantrel-pal-dev`);
  expect(desktop.app.getPath('userData')).toBe(userData);
});

test.each(['http://192.168.0.2:5173', 'http://localhost.example.com', 'file:///tmp'])(
  '%s serves no pages',
  (address) => {
    expect(prepareRun(new MemoryDesktop(), { VANTREL_RENDERER_URL: address }).developmentServer).toBeUndefined();
  },
);
