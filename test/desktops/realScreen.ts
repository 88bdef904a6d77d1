import { execFile } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { root } from '../../scripts/setup.mjs';
import { VirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { ShortcutWorks } from '../../src/shared/values.ts';

const run = promisify(execFile);

/** Name of this desktop, as for `npm run desktops`. */
export const desktop = process.env.VANTREL_DESKTOP ?? '';

/** For X programs outside of a Wayland desktop that is itself a window on a virtual screen. */
const outside = 'DISPLAY=:$(cat $XDG_RUNTIME_DIR/display)';

/** Shell commands, for desktops that need their own. */
interface Means {
  /** Takes a picture of the screen. */
  look?: string;
  /** Moves the pointer where xdotool cannot. */
  hand?: string;
  /** Changes the scale at once. */
  scale?: string;
  /** Switches the compositor on or off: "true" or "false". */
  compositor?: string;
}

const means: Record<string, Means> = {
  xfce: {
    scale: 'xfconf-query -c xsettings -p /Gdk/WindowScalingFactor -n -t int -s "$1"',
    compositor: 'xfconf-query -c xfwm4 -p /general/use_compositing -s "$1"',
  },
  mate: {
    scale: 'gsettings set org.mate.interface window-scaling-factor "$1"',
    compositor: 'gsettings set org.mate.Marco.general compositing-manager "$1"',
  },
  gnome: {
    scale: 'gdctl set --logical-monitor --primary --scale "$1" --monitor Meta-0',
    look: `gdbus call --session --dest org.gnome.Shell.Screenshot --object-path /org/gnome/Shell/Screenshot \
      --method org.gnome.Shell.Screenshot.Screenshot false false "$1"`,
    hand: `exec gjs '${join(import.meta.dirname, '../fakes/gnomeHand.js')}' "$@"`,
  },
  'kde-wayland': { look: `${outside} import -window root "$1"`, hand: `${outside} exec /usr/bin/xdotool "$@"` },
};
const { look = 'import -window root "$1"', hand, scale, compositor } = means[desktop] ?? {};

/** XFCE and MATE lock the screen with the keys of the rest screen. */
const shortcut: Record<string, ShortcutWorks> = {
  xfce: 'never',
  mate: 'never',
  gnome: 'sometimes',
  'kde-wayland': 'sometimes',
};
export const shortcutWorks = shortcut[desktop] ?? 'always';

export const canScale = scale !== undefined;
export const canGoWithoutCompositor = compositor !== undefined;

export interface Picture {
  width: number;
  height: number;
  /** Red, green and blue, row by row. */
  pixels: Uint8Array<ArrayBuffer>;
}

export async function readPicture(path: string): Promise<Picture> {
  const { stdout: size } = await run('identify', ['-format', '%w %h', path]);
  const [width = 0, height = 0] = size.split(' ').map(Number);
  const options = { encoding: 'buffer', maxBuffer: width * height * 3 } as const;
  const { stdout: pixels } = await run('convert', [path, '-depth', '8', 'rgb:-'], options);
  return { width, height, pixels: new Uint8Array(pixels) };
}

/** The running desktop, with new user data. */
export class RealScreen extends VirtualScreen {
  constructor() {
    const folder = mkdtempSync(join(tmpdir(), 'vantrel-'));
    super({}, folder, mkdtempSync(join(tmpdir(), 'vantrel-')));
    mkdirSync(this.userData, { mode: 0o700 });
    this.home = process.env.HOME ?? this.home;
    this.environment = {
      ...(process.env as typeof this.environment),
      PATH: `${this.runtime}:${process.env.PATH}`,
      VANTREL_USER_DATA_DIR: this.userData,
    };
    if (hand) {
      const program = join(this.runtime, 'xdotool');
      // The pet's windows are those of an X program all the same.
      writeFileSync(program, `#!/bin/sh\n[ "$1" = search ] && exec /usr/bin/xdotool "$@"\n${hand}\n`);
      chmodSync(program, 0o700);
    }
  }

  override async look(): Promise<Picture> {
    const path = join(this.runtime, 'screen.png');
    await this.savePicture(path);
    return readPicture(path);
  }

  override async setScale(density: number): Promise<void> {
    await run('sh', ['-c', scale!, 'sh', String(density)], { env: this.environment });
  }

  async setCompositor(isOn: boolean): Promise<void> {
    if (compositor) await run('sh', ['-c', compositor, 'sh', String(isOn)], { env: this.environment });
  }

  override async savePicture(path: string): Promise<void> {
    await run('sh', ['-c', look, 'sh', path], { env: this.environment });
  }

  /** Saves a picture in `out/seen`, for people to look at. */
  async keep(name: string): Promise<void> {
    const folder = join(root, 'out/seen');
    mkdirSync(folder, { recursive: true });
    await this.savePicture(join(folder, `${name}.png`));
  }
}
