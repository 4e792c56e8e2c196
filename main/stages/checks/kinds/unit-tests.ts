// The project's own unit tests.

import { CHECK_NAME } from '../../build/findings/check-names'
import type { CheckDefinition } from '../records'

export const unitTests: CheckDefinition = {
  key: 'unit',
  name: CHECK_NAME.unit,
  toolId: 'lint_typecheck',
  tool: ({ node }) => (node?.deps.has('jest') && !node.deps.has('vitest') ? 'jest' : 'vitest'),
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
