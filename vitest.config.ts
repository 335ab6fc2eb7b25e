import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{app,lib,ZIZidur,dev,test}/**/*.test.ts'],
    globalSetup: 'dev/phone-node.ts',
    // Only to end a test that hangs: how fast things are is the benchmarks' business, and a machine may be busy
    testTimeout: 120_000,
    hookTimeout: 120_000,
  },
})
