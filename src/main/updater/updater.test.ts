import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { UpdateStatus } from '../../shared/config.ts';
import { Emitter } from '../../shared/emitter.ts';
import type { AutoUpdaterEvents } from '../../shell/desktop.ts';
import { Updater } from './updater.ts';

const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});

class FakeAutoUpdater extends Emitter<AutoUpdaterEvents> {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  readonly checkForUpdates = vi.fn(async () => this.emit('checking-for-update'));
  readonly quitAndInstall = vi.fn();
}

function start(isPackaged = true) {
  const clock = new ManualClock();
  const service = new FakeAutoUpdater();
  const published: UpdateStatus[] = [];
  const logged: unknown[][] = [];
  const updater = new Updater({
    app: { isPackaged, getVersion: () => '1.0.0' },
    autoUpdater: service,
    clock,
    log: { logInfo: (...record) => logged.push(record), logError: (event) => logged.push([event]) },
    publish: (status) => published.push(status),
  });
  return { clock, service, published, logged, updater, end: updater.setupUpdater() };
}

const progress = { percent: 50, transferred: 1, total: 2, bytesPerSecond: 3 };

test('an update is found, downloaded and installed', () => {
  const { clock, service, published, logged, updater } = start();
  expect([service.autoDownload, service.autoInstallOnAppQuit]).toEqual([true, true]);
  clock.advance(29_999);
  expect(published).toEqual([]);
  clock.advance(1);
  expect(published).toEqual([{ state: 'checking' }]);
  service.emit('update-available', { version: '1.1.0', releaseNotes: 'Softer fin' });
  service.emit('download-progress', progress);
  expect(() => updater.install()).toThrow('更新尚未下载完成');
  const notes = ['Softer fin', null, 'Warmer shell'].map((note, index) => ({ version: `1.${index}`, note }));
  service.emit('update-downloaded', { version: '1.1.0', releaseNotes: notes });
  clock.advance(60 * 60 * 1000);
  expect(service.checkForUpdates).toHaveBeenCalledOnce();
  expect(published.slice(1)).toEqual([
    { state: 'available', version: '1.1.0', notes: 'Softer fin' },
    { state: 'downloading', ...progress },
    { state: 'downloaded', version: '1.1.0', notes: 'Softer fin\nWarmer shell' },
  ]);
  expect(logged.slice(0, 2)).toEqual([
    ['updater.state', { state: 'checking' }],
    ['updater.state', { state: 'available', version: '1.1.0' }],
  ]);
  updater.install();
  expect(service.quitAndInstall).toHaveBeenCalledOnce();
  expect(warnings).not.toHaveBeenCalled();
});

test('after a failure the next check starts anew, and news at the wrong time reach nobody', async () => {
  const { clock, service, published, logged, updater, end } = start();
  service.emit('download-progress', progress);
  expect(warnings).toHaveBeenCalledExactlyOnceWith('[updater] 忽略非法状态转换：idle -> downloading');
  service.checkForUpdates.mockImplementationOnce(async () => {
    service.emit('error', new Error('offline'));
    throw new Error('offline');
  });
  await updater.requestUpdateCheck();
  const failure = { state: 'error', message: 'offline' };
  expect(published).toEqual([{ state: 'checking' }, failure, failure]);
  expect(logged).toContainEqual(['updater.checkFailed']);
  expect(logged).toContainEqual(['updater.error']);
  clock.advance(30 * 60 * 1000);
  service.emit('update-not-available', { version: '1.0.0', releaseNotes: null });
  expect(updater.getStatus()).toEqual({ state: 'not-available', version: '1.0.0' });
  end();
  clock.advance(60 * 60 * 1000);
  service.emit('checking-for-update');
  expect(updater.getStatus().state).toBe('not-available');
});

test('a run from the source folder is always up to date', async () => {
  const { clock, service, published, updater } = start(false);
  clock.advance(60 * 60 * 1000);
  expect(published).toEqual([]);
  await updater.requestUpdateCheck();
  expect(published).toEqual([{ state: 'checking' }, { state: 'not-available', version: '1.0.0' }]);
  expect(service.checkForUpdates).not.toHaveBeenCalled();
});
