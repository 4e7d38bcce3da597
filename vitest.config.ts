import { defineConfig } from 'vitest/config';
import { UNIT_TESTS } from './tools/unitTests.ts';

export default defineConfig({
  test: {
    globalSetup: 'tools/testFolder.ts',
    projects: [
      {
        test: {
          name: 'unit',
          include: [UNIT_TESTS],
          exclude: ['engine/target/**', 'node_modules/**'],
          pool: 'forks',
          // Only for what hangs: beside others, a test that starts servers takes many times as long as alone.
          testTimeout: 180_000,
          hookTimeout: 120_000,
          // Many of them start servers and browsers of their own, which need room beside them.
          maxWorkers: '60%',
        },
      },
      {
        // Whole journeys: a real window, a real engine, real servers. One after another, because they measure time.
        test: {
          name: 'journeys',
          include: ['test/**/*.journey.ts'],
          pool: 'forks',
          fileParallelism: false,
          testTimeout: 240_000,
          hookTimeout: 240_000,
        },
      },
    ],
  },
});
