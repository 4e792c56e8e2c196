// Notes the commits with which a stage's branch ended when it was approved. What somebody pushes there later
// was seen by nobody, and whichever computer merges the branch has to tell the two apart.

import type { Migration } from '../records'

export const approvedCommits: Migration = {
  number: 23,
  name: 'what approvals have seen',
  async up({ schema }) {
    await schema.alterTable('stages').addColumn('approved_commits', 'text').execute()
  },
}
