import fc from 'fast-check';

/** The same random values in every run, so that only a change of the code can make a test fail. SEED=… sets others. */
fc.configureGlobal({ seed: Number(process.env.SEED ?? 2027) });
