/** Smaller libraries that the host uses. */

declare module 'gi://Dbusmenu?version=0.4' {
  namespace Dbusmenu {
    interface Menuitem {
      property_set(name: string, value: string): boolean;
      property_set_bool(name: string, value: boolean): boolean;
      child_append(child: Menuitem): boolean;
      child_delete(child: Menuitem): boolean;
      connect(signal: string, listener: () => void): number;
    }
    const Menuitem: { new: () => Menuitem };
    interface Server {
      set_root(root: Menuitem): void;
    }
    const Server: { new: (path: string) => Server };
  }
  export default Dbusmenu;
}

declare module 'gi://Keybinder?version=3.0' {
  const Keybinder: {
    init(): void;
    bind(accelerator: string, pressed: () => void): boolean;
    unbind(accelerator: string): void;
  };
  export default Keybinder;
}

declare module 'gi://Secret?version=1' {
  import type Gio from 'gi://Gio?version=2.0';

  type Done = (source: unknown, result: Gio.AsyncResult) => void;
  type Attributes = Record<string, string>;

  namespace Secret {
    const SchemaFlags: { NONE: number };
    const SchemaAttributeType: { STRING: number };
    const COLLECTION_DEFAULT: string;
    class Schema {
      constructor(name: string, flags: number, attributes: Record<string, number>);
    }
    interface Collection {
      get_locked(): boolean;
    }
    const CollectionFlags: { NONE: number };
    const Collection: {
      for_alias(service: Service, alias: string, flags: number, cancellable: null, done: Done): void;
      for_alias_finish(result: Gio.AsyncResult): Collection | null;
    };
    interface Item {
      get_locked(): boolean;
    }
    const SearchFlags: { NONE: number };
    interface Service {
      search(schema: Schema, attributes: Attributes, flags: number, cancellable: null, done: Done): void;
      search_finish(result: Gio.AsyncResult): Item[];
      unlock(objects: Collection[], cancellable: null, done: Done): void;
      unlock_finish(result: Gio.AsyncResult): unknown;
    }
    const ServiceFlags: { NONE: number };
    const Service: {
      get(flags: number, cancellable: null, done: Done): void;
      get_finish(result: Gio.AsyncResult): Service;
    };
    function password_store(
      schema: Schema,
      attributes: Attributes,
      collection: string,
      label: string,
      password: string,
      cancellable: null,
      done: Done,
    ): void;
    function password_store_finish(result: Gio.AsyncResult): boolean;
    function password_lookup(schema: Schema, attributes: Attributes, cancellable: null, done: Done): void;
    function password_lookup_finish(result: Gio.AsyncResult): string | null;
  }
  export default Secret;
}
