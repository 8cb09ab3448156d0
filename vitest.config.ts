import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['**/*.test.ts', '**/*.test.tsx'],
    exclude: ['**/node_modules/**', 'dist/**', '.venv/**'],
    // Many tests start real programs; on a busy machine a start takes seconds.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
