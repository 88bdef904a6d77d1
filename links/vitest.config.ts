/*
 * Runs only the `.check.ts` files below `links`, with two minutes for each test and each hook.
 */
import { defineConfig } from 'vitest/config';

export default defineConfig({ test: { include: ['links/**/*.check.ts'], testTimeout: 120_000, hookTimeout: 120_000 } });
