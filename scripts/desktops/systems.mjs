/** The desktops on which the pet is tried, each installed in a Debian system of its own. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Hindrance, packages, say } from '../setup.mjs';

/**
 * @typedef {object} Desktop
 * @property {string} name Value of XDG_CURRENT_DESKTOP.
 * @property {string} release Code name of the Debian release.
 * @property {string} packages
 * @property {string} start Script that starts the desktop and runs until that ends.
 * @property {string} [settle] Script to run once the desktop has started.
 * @property {string} [windowManager] Script that starts its window manager on the screen of a test.
 * @property {Record<string, string>} [environment]
 */

/** The folder of all systems. One that is deleted is created again, with the newest packages. */
export const folder = join(tmpdir(), 'desktops');

const basis = `
  mount passwd login util-linux at-spi2-core ca-certificates dbus git gnome-keyring imagemagick polkitd procps sudo
  x11-utils x11-xserver-utils xdotool xvfb ${packages.desktop.join(' ')}`;

/** Takes any free display number, since those are shared with the X servers of this machine. */
const onVirtualScreen = (/** @type {string} */ start, options = '') => `
  Xvfb -displayfd 3 -screen 0 1600x900x24 -dpi 96 -nolisten tcp ${options} 3> $XDG_RUNTIME_DIR/display &
  until [ -s $XDG_RUNTIME_DIR/display ]; do sleep 0.1; done
  export DISPLAY=:$(cat $XDG_RUNTIME_DIR/display)
  dbus-update-activation-environment --all
  ${start}`;

/**
 * Without the rest of its desktop, and without its compositor, since the screen of a test has one. `first` prints nothing:
 * the first line says that the window manager is there.
 */
const alone = (/** @type {string} */ manager, first = '') => `
  until [ -S $XDG_RUNTIME_DIR/bus ]; do sleep 0.1; done
  ${first}
  xprop -root -spy | grep --max-count=1 ^_NET_CURRENT_DESKTOP &
  exec ${manager}`;

const wayland = { XDG_SESSION_TYPE: 'wayland', WAYLAND_DISPLAY: 'wayland-0' };

const kde = {
  name: 'KDE',
  release: 'trixie',
  packages: 'plasma-desktop plasma-workspace kwin-x11 breeze breeze-gtk-theme kde-config-gtk-style dolphin',
  // Until then its splash screen covers everything.
  settle: '! pgrep ksplash',
  // The tests go to other workspaces, and KWin has only one by itself.
  windowManager: alone(
    'kwin_x11',
    `kwriteconfig6 --file kwinrc --group Compositing --key Enabled false
    kwriteconfig6 --file kwinrc --group Desktops --key Number 4`,
  ),
};
const kdeSettings = 'kwriteconfig6 --file kscreenlockerrc --group Daemon --key Autolock false';

const gnome = {
  name: 'GNOME',
  release: 'trixie',
  packages: 'gnome-shell gnome-settings-daemon gnome-shell-extension-appindicator nautilus xwayland',
  // Without a GNOME session, nobody else starts gsd-xsettings, which tells X programs the scale. The overview that GNOME
  // begins with hides the pet. Closed while the shell still starts, it comes all the same.
  settle: `
    pgrep gsd-xsettings || setsid -f /usr/libexec/gsd-xsettings
    gdbus call --session --dest org.gnome.Shell --object-path /org/gnome/Shell --method org.gnome.Shell.Eval \
      '!Main.layoutManager._startingUp && (Main.overview.hide(), !Main.overview.visible)' | grep "'true'"`,
};
const gnomeSettings = `
  gsettings set org.gnome.shell welcome-dialog-last-shown-version 99
  gsettings set org.gnome.shell enabled-extensions "['ubuntu-appindicators@ubuntu.com']"
  gsettings set org.gnome.desktop.notifications show-banners false
  gsettings set org.gnome.desktop.session idle-delay 0`;

/** @type {Record<string, Desktop>} */
export const desktops = {
  xfce: {
    name: 'XFCE',
    release: 'bookworm',
    packages: 'xfce4 xfce4-notifyd adwaita-icon-theme',
    start: onVirtualScreen('xfce4-session'),
    windowManager: alone(
      'xfwm4 --compositor=off',
      '/usr/lib/*/xfce4/xfconf/xfconfd & until xfconf-query --list > /dev/null; do sleep 0.1; done',
    ),
  },
  mate: {
    name: 'MATE',
    release: 'trixie',
    packages: 'mate-desktop-environment-core mate-notification-daemon mate-themes',
    start: onVirtualScreen('mate-session'),
    windowManager: alone('marco --sm-disable --no-composite'),
  },
  kde: { ...kde, start: onVirtualScreen(`${kdeSettings}; startplasma-x11`) },
  'kde-wayland': {
    ...kde,
    // KWin is a window on the virtual screen, which has no socket, so that the pet can only start on the desktop.
    start: onVirtualScreen(
      `${kdeSettings}
      kwin_wayland --x11-display $DISPLAY --width 1600 --height 900 --xwayland --socket wayland-0 kded6 plasmashell`,
      '-nolisten unix',
    ),
    environment: { ...wayland, KDE_FULL_SESSION: 'true', KDE_SESSION_VERSION: '6' },
  },
  'gnome-x11': { ...gnome, start: onVirtualScreen(`${gnomeSettings}; gnome-shell --x11 --unsafe-mode`) },
  gnome: {
    ...gnome,
    // In unsafe mode, the shell allows all programs to take pictures and move the pointer.
    start: `${gnomeSettings}
      gnome-shell --headless --unsafe-mode --wayland-display wayland-0 --virtual-monitor 1920x1080`,
    environment: wayland,
  },
};

/** Returns the folder of a Debian system with this desktop, and creates it the first time. @param {Desktop} desktop */
export async function systemOf({ name, release, packages }) {
  const system = join(folder, `${name.toLowerCase()}-${release}`);
  fs.mkdirSync(folder, { recursive: true });
  // flock ends with its input, and so releases the lock even when this process is killed.
  const lock = spawn('flock', [`${system}.lock`, 'sh', '-c', 'echo; exec cat'], { stdio: ['pipe', 'pipe', 'inherit'] });
  await once(lock.stdout, 'data');
  try {
    if (!fs.existsSync(system)) make(system, release, `${basis} ${packages}`);
  } finally {
    lock.stdin.end();
  }
  return system;
}

/** @param {string} system @param {string} release @param {string} packages */
function make(system, release, packages) {
  say(`Making ${system}, which takes some minutes and 2 GB`);
  const unfinished = `${system}.unfinished`;
  fs.rmSync(unfinished, { recursive: true, force: true });
  const include = `--include=${packages.trim().split(/\s+/).join(',')}`;
  try {
    execFileSync('mmdebstrap', ['--quiet', '--variant=apt', include, release, unfinished], { stdio: 'inherit' });
  } catch {
    throw new Hindrance('The system cannot be made. The lines above say why.');
  }
  fs.writeFileSync(join(unfinished, 'etc/sudoers.d/user'), 'user ALL=(ALL) NOPASSWD: ALL\n');
  const local = join(unfinished, 'usr/local');
  const npm = fs.realpathSync(String(execFileSync('which', ['npm'])).trim());
  fs.copyFileSync(process.execPath, join(local, 'bin/node'));
  fs.cpSync(join(dirname(npm), '..'), join(local, 'lib/node_modules/npm'), { recursive: true });
  fs.symlinkSync('../lib/node_modules/npm/bin/npm-cli.js', join(local, 'bin/npm'));
  fs.renameSync(unfinished, system);
}
