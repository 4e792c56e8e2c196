// Notes how far whoever has approved a stage had read the logs of its runs: an edit that comes later, from somebody who
// was offline, isn't part of the approval. For stages that are approved already, all that has come so far counts.

import type { Migration } from '../records'

export const seenLines: Migration = {
  number: 25,
  name: 'the edits that approvals have seen',
  async up(tx) {
    await tx.schema.alterTable('stages').addColumn('seen_lines', 'text').execute()
    const stages = await tx
      .selectFrom('stages')
      .select(['project_id', 'number'])
      .where('status', '=', 'done')
      .where('kind', 'in', ['features', 'phase_breakdown'])
      .execute()
    for (const { project_id, number } of stages) {
      const runs = await tx
        .selectFrom('runs')
        .select(['id', 'log_lines'])
        .where('project_id', '=', project_id)
        .where('stage_number', '=', number)
        .execute()
      const lines = Object.fromEntries(runs.map(({ id, log_lines }) => [id, log_lines]))
      await tx
        .updateTable('stages')
        .set({ seen_lines: JSON.stringify(lines) })
        .where('project_id', '=', project_id)
        .where('number', '=', number)
        .execute()
    }
  },
}
