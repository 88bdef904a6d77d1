import { DesktopArchiveAdapter, resolveDesktopPath } from '../desktopArchive/desktopArchiveAdapter.ts';
import type { Feature } from '../ports/handles.ts';
import type { Application } from './application.ts';

export function connectDesktopArchive({ desktop, run, config, pet }: Application): Feature<'desktopArchive'> {
  const answers = new DesktopArchiveAdapter({
    resolveDesktopPath: () => resolveDesktopPath(desktop.app, run.testSwitches),
    storeDesktopArchiveFolderName: (name) => config.storeDesktopArchiveFolderName(name),
    setDesktopArchiveActive: (active) => pet.setDesktopArchiveActive(active),
  });
  return { answers, setActive: (active) => answers.setActive(active) };
}
