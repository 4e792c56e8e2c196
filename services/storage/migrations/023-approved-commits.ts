// What somebody pushes to a stage's branch after its approval was seen by nobody. Whichever computer
// merges it has to know where it stood.

import type { Migration } from '../records'

export const approvedCommits: Migration = {
  number: 23,
  name: 'what approvals have seen',
  async up({ schema }) {
    await schema.alterTable('stages').addColumn('approved_commits', 'text').execute()
  },
}
