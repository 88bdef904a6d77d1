import type { PowerEvents } from '../desktop.ts';
import { onSignal } from './bus.ts';

type PowerEvent = keyof PowerEvents;

const anywhere = { name: '', path: '' };

/** Tells when the computer goes to sleep or wakes, and when the screen is locked or unlocked. */
export function watchPower(tell: (event: PowerEvent) => void): void {
  let locked = false;
  const setLocked = (now: boolean): void => {
    if (now !== locked) tell(now ? 'lock-screen' : 'unlock-screen');
    locked = now;
  };
  const login = { bus: 'system', name: 'org.freedesktop.login1', path: '' } as const;
  onSignal({ ...login, face: 'org.freedesktop.login1.Manager' }, 'PrepareForSleep', ([begins]: [boolean]) =>
    tell(begins ? 'suspend' : 'resume'),
  );
  // Each desktop has its own name for the screen saver, and all send the same signal.
  for (const maker of ['freedesktop', 'gnome', 'cinnamon', 'mate', 'xfce']) {
    const face = `org.${maker}.ScreenSaver`;
    onSignal({ bus: 'session', ...anywhere, face }, 'ActiveChanged', ([active]: [boolean]) => setLocked(active));
  }
}
