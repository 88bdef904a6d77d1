import Gio from 'gi://Gio?version=2.0';
import type GLib from 'gi://GLib?version=2.0';
import { promised } from './promised.ts';

type BusName = 'session' | 'system';

/** An object of another program on D-Bus. */
export interface BusObject {
  bus: BusName;
  name: string;
  path: string;
  /** The interface. */
  face: string;
}

/** The bus itself, which knows all programs on it. */
export const sessionBus: BusObject = {
  bus: 'session',
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  face: 'org.freedesktop.DBus',
};

const types: Record<BusName, number> = { session: Gio.BusType.SESSION, system: Gio.BusType.SYSTEM };
const connections = new Map<BusName, Promise<Gio.DBusConnection>>();

/** Rejects where there is no such bus, as in a bare container. */
export function connect(bus: BusName): Promise<Gio.DBusConnection> {
  const connection =
    connections.get(bus) ??
    promised(
      (done) => Gio.bus_get(types[bus], null, done),
      (result) => Gio.bus_get_finish(result),
    );
  connections.set(bus, connection);
  return connection;
}

/** The answer comes as a list, since a method may give back several values. */
export async function callMethod<Answer extends unknown[]>(
  { bus, name, path, face }: BusObject,
  method: string,
  args: GLib.Variant | null = null,
): Promise<Answer> {
  const connection = await connect(bus);
  const answer = await promised(
    (done) => connection.call(name, path, face, method, args, null, Gio.DBusCallFlags.NONE, -1, null, done),
    (result) => connection.call_finish(result),
  );
  return answer.recursiveUnpack() as Answer;
}

/** An empty name or path stands for any. Without a bus the listener is never called. */
export function onSignal<Details extends unknown[]>(
  { bus, name, path, face }: BusObject,
  signal: string,
  listener: (details: Details) => void,
): void {
  const subscribe = (connection: Gio.DBusConnection): void => {
    const heard = (...[, , , , , details]: Gio.SignalDetails) => listener(details.recursiveUnpack() as Details);
    connection.signal_subscribe(name || null, face, signal, path || null, null, Gio.DBusSignalFlags.NONE, heard);
  };
  connect(bus).then(subscribe, () => {});
}
