import type { Feature } from '../ports/handles.ts';
import type { FeatureName } from '../ports/table.ts';
import type { Application } from './application.ts';
import { withoutPlugins } from './platform.ts';
import type { StartSequence, StartStep } from './startSequence.ts';

interface RowOf<Name extends FeatureName> {
  name: Name;
  /** Its `setReady` waits for that of these features, even if they fail. It ends before them. */
  after?: readonly FeatureName[];
  connect(application: Application): Feature<Name>;
}
export type FeatureRow = { [Name in FeatureName]: RowOf<Name> }[FeatureName];

/**
 * The two steps of the start in which features are connected and then started. They start side by side, so that one
 * that waits for a password delays only those that name it in `after`. An error costs only its own feature.
 */
export function featureSteps(rows: readonly FeatureRow[], sequence: Pick<StartSequence, 'guard' | 'isStopping'>) {
  interface ConnectedFeature {
    row: FeatureRow;
    feature: Feature<FeatureName>;
    started?: Promise<void>;
    ended?: Promise<void>;
  }
  const connected: ConnectedFeature[] = [];

  const start = (entry: ConnectedFeature): Promise<void> => {
    entry.started ??= (async () => {
      await Promise.all(connected.filter(({ row }) => entry.row.after?.includes(row.name)).map(start));
      if (!sequence.isStopping) await sequence.guard(entry.row.name, () => entry.feature.setReady?.());
    })();
    return entry.started;
  };
  const end = (entry: ConnectedFeature): Promise<void> => {
    entry.ended ??= (async () => {
      await Promise.all(connected.filter(({ row }) => row.after?.includes(entry.row.name)).map(end));
      await entry.started;
      await sequence.guard(entry.row.name, () => entry.feature.setActive(false));
    })();
    return entry.ended;
  };

  const connectAll = async (application: Application) => {
    for (const row of rows) {
      await sequence.guard(row.name, async () => {
        const feature = row.connect(application);
        connected.push({ row, feature });
        await application.platform.connect(row.name, feature);
      });
    }
  };
  const connectFeatures: StartStep<Application> = async (application) => {
    await connectAll(application);
    await sequence.guard('plugins', async () => {
      try {
        await application.platform.start();
      } catch (error) {
        // Features that were connected through plugins cannot be reached now. They are made again, without plugins.
        await Promise.all(connected.splice(0).map(end));
        application.platform = withoutPlugins(application.platform.answering);
        application.resources = application.resources.withoutPlugins();
        await connectAll(application);
        throw error;
      }
    });
    return async () => {
      await Promise.all(connected.map(end));
      await application.platform.end();
    };
  };
  const startFeatures: StartStep<Application> = async () => void (await Promise.all(connected.map(start)));
  /** Resolves as soon as the feature runs, or is known to be off or to have failed. */
  const whenStarted = async (application: Application, name: FeatureName): Promise<void> => {
    const entry = connected.find(({ row }) => row.name === name);
    if (!entry) return;
    await start(entry);
    await application.platform.complete();
    await entry.feature.whenSettled?.();
  };
  return { connectFeatures, startFeatures, whenStarted };
}
