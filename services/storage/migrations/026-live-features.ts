// A rollback brings back a version that lacks the newest features, so each release notes which ones were live with it. What
// is live now is known for the newest release of each project.

import type { Migration } from '../records'

export const liveFeatures: Migration = {
  number: 26,
  name: 'the features of each release',
  async up(tx) {
    await tx.schema.alterTable('deployments').addColumn('live_features', 'text').execute()
    const releases = await tx
      .selectFrom('deployments')
      .select(['id', 'project_id'])
      .where('environment', '=', 'production')
      .where('result', '=', 'succeeded')
      .orderBy('finished_at')
      .orderBy('serial')
      .execute()
    const newestReleases = new Map(releases.map(({ id, project_id }) => [project_id, id]))
    for (const [projectId, id] of newestReleases) {
      const iterations = await tx
        .selectFrom('iterations')
        .select(['id', 'feature_lists'])
        .where('project_id', '=', projectId)
        .execute()
      const lists = iterations.map(row => [row.id, JSON.parse(row.feature_lists).shipped ?? []])
      await tx
        .updateTable('deployments')
        .set({ live_features: JSON.stringify(Object.fromEntries(lists)) })
        .where('id', '=', id)
        .execute()
    }
  },
}
