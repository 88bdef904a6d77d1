import type { FeatureHandles } from '../featurePorts.ts';

type Has<Name extends keyof FeatureHandles> = () => NonNullable<FeatureHandles[Name]>;

/** The feature as it is at the moment of the call. */
export const reach =
  <Name extends keyof FeatureHandles>(features: FeatureHandles, name: Name): Has<Name> =>
  () => {
    const feature = features[name];
    if (!feature) throw new Error('此功能未运行');
    return feature;
  };
