import fc from 'fast-check';

/** Random tests take the same way in every run, so that a failure is the change's own. SEED=… takes another. */
fc.configureGlobal({ seed: Number(process.env.SEED ?? 2027) });
