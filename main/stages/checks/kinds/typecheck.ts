// What the compiler says of the project's own TypeScript projects.

import { CHECK_NAME } from '../../build/findings/check-names'
import type { CheckDefinition } from '../records'

export const typecheck: CheckDefinition = {
  key: 'typecheck',
  name: CHECK_NAME.typecheck,
  toolId: 'lint_typecheck',
  tool: () => 'tsc',
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
