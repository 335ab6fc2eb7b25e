import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: { include: ['{app,lib,ZIZidur,dev,test}/**/*.test.ts'] },
})
