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
  interface Life {
    row: FeatureRow;
    feature: Feature<FeatureName>;
    started?: Promise<void>;
    ended?: Promise<void>;
  }
  const lives: Life[] = [];
  const all = (those: Life[], move: (life: Life) => Promise<void>) => Promise.all(those.map(move));

  const start = (life: Life): Promise<void> => {
    life.started ??= (async () => {
      await all(
        lives.filter(({ row }) => life.row.after?.includes(row.name)),
        start,
      );
      if (!sequence.isStopping) await sequence.guard(life.row.name, () => life.feature.setReady?.());
    })();
    return life.started;
  };
  const end = (life: Life): Promise<void> => {
    life.ended ??= (async () => {
      await all(
        lives.filter(({ row }) => row.after?.includes(life.row.name)),
        end,
      );
      await life.started;
      await sequence.guard(life.row.name, () => life.feature.setActive(false));
    })();
    return life.ended;
  };

  const connectAll = async (application: Application) => {
    for (const row of rows) {
      await sequence.guard(row.name, async () => {
        const feature = row.connect(application);
        lives.push({ row, feature });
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
        await all(lives.splice(0), end);
        application.platform = withoutPlugins(application.platform.answering);
        application.resources = application.resources.withoutPlugins();
        await connectAll(application);
        throw error;
      }
    });
    return async () => {
      await all(lives, end);
      await application.platform.end();
    };
  };
  const startFeatures: StartStep<Application> = async () => void (await all(lives, start));
  /** Resolves as soon as the feature runs, or is known to be off or to have failed. */
  const whenStarted = async (application: Application, name: FeatureName): Promise<void> => {
    const life = lives.find(({ row }) => row.name === name);
    if (!life) return;
    await start(life);
    await application.platform.complete();
    await life.feature.whenSettled?.();
  };
  return { connectFeatures, startFeatures, whenStarted };
}
