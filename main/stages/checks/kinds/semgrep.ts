// Looks for patterns of insecure and wrong code.

import { CHECK_NAME } from '../../build/findings/check-names'
import type { CheckDefinition } from '../records'

export const semgrep: CheckDefinition = {
  key: 'semgrep',
  name: CHECK_NAME.semgrep,
  toolId: 'semgrep',
  tool: () => 'Semgrep',
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
