// Builds the product's image, and sees whether its container answers.

import { CHECK_NAME } from '../../build/findings/check-names'
import type { CheckDefinition } from '../records'

export const build: CheckDefinition = {
  key: 'build',
  name: CHECK_NAME.build,
  toolId: 'docker',
  tool: ({ dockerfile, node }) => (dockerfile || !node?.scripts.build ? 'Docker' : `${node.pm} run build`),
  async run() {
    throw new Error('This check isn’t built yet.')
  },
}
