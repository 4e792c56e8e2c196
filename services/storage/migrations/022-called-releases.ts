// People know a release by the number in its notes, and the list of projects names it so. The notes themselves are
// those of the next release by then.

import type { Migration } from '../records'

export const calledReleases: Migration = {
  number: 22,
  name: 'what a release is called',
  async up({ schema }) {
    await schema.alterTable('deployments').addColumn('called', 'text').execute()
  },
}
