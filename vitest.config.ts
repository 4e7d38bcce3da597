import { defineConfig } from 'vitest/config';
import { testsWithServers, UNIT_TESTS } from './tools/unitTests.ts';

const withServers = testsWithServers();

/** All files run side by side, project after project in the order of their names: what takes longest comes first. */
const side = { pool: 'forks', maxWorkers: '100%' } as const;
/** Only for what hangs: beside others, a test that starts servers takes many times as long as alone. */
const patience = { testTimeout: 240_000, hookTimeout: 240_000 };

export default defineConfig({
  test: {
    globalSetup: 'tools/testFolder.ts',
    // Who passes says nothing, and neither does the program that it tests. In a terminal one sees that it goes on.
    silent: 'passed-only',
    reporters: process.stdout.isTTY ? 'dot' : 'minimal',
    projects: [
      // Whole journeys: a real window, a real engine, real servers
      {
        test: {
          ...side,
          ...patience,
          name: 'journeys',
          include: ['test/**/*.journey.ts'],
          globalSetup: 'tools/journeyBuild.ts',
        },
      },
      { test: { ...side, ...patience, name: 'servers', include: withServers } },
      {
        test: {
          ...side,
          ...patience,
          name: 'unit',
          include: [UNIT_TESTS],
          exclude: ['engine/target/**', 'node_modules/**', ...withServers],
        },
      },
    ],
  },
});
