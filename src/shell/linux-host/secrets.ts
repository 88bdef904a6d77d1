import Secret from 'gi://Secret?version=1';
import { promised } from './promised.ts';

const schema = new Secret.Schema('pal.vantrel.key', Secret.SchemaFlags.NONE, {
  application: Secret.SchemaAttributeType.STRING,
});
const attributes = { application: 'vantrel-pal' };

/**
 * The key that the system's Secret Service keeps for this application. When it
 * keeps none, `fresh` is stored. Null while the service is locked, unless the user
 * may be asked to unlock it.
 */
export async function readKey(fresh: string, mayAskUser: boolean): Promise<string | null> {
  const service = await promised(
    (done) => Secret.Service.get(Secret.ServiceFlags.NONE, null, done),
    (result) => Secret.Service.get_finish(result),
  );
  const find = async () => {
    const [key] = await promised(
      (done) => service.search(schema, attributes, Secret.SearchFlags.NONE, null, done),
      (result) => service.search_finish(result),
    );
    return key;
  };
  // In all keyrings: it need not lie in the default one.
  const kept = await find();
  if (kept?.get_locked() && !mayAskUser) return null;
  if (!kept) {
    const collection = await promised(
      (done) => Secret.Collection.for_alias(service, 'default', Secret.CollectionFlags.NONE, null, done),
      (result) => Secret.Collection.for_alias_finish(result),
    );
    // A locked keyring may hide an existing key. A second one could not decrypt what the first has encrypted.
    if ((!collection || collection.get_locked()) && !mayAskUser) return null;
    if (collection?.get_locked()) {
      await promised(
        (done) => service.unlock([collection], null, done),
        (result) => service.unlock_finish(result),
      );
      if (collection.get_locked()) return null;
    }
    if (!(await find())) {
      await promised(
        (done) =>
          Secret.password_store(schema, attributes, Secret.COLLECTION_DEFAULT, 'Vantrel Pal', fresh, null, done),
        (result) => Secret.password_store_finish(result),
      );
    }
  }
  return promised(
    (done) => Secret.password_lookup(schema, attributes, null, done),
    (result) => Secret.password_lookup_finish(result),
  );
}
