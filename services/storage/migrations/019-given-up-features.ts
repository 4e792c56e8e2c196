// Iterations that ended without a release had left their features nowhere: they counted as shipped. They go back to the
// backlog, unless somebody has taken them up since.

import { newId } from '../../house'
import type { Migration } from '../records'

/**
 * The fields read from the JSON in an iteration's features column.
 */
interface Feature {
  id: string
  name: string
  description: string
}

export const givenUpFeatures: Migration = {
  number: 19,
  name: 'features of iterations without a release',
  async up(tx) {
    const closed = await tx.selectFrom('iterations').selectAll().where('status', '=', 'closed').execute()
    for (const { project_id, number, features } of closed) {
      // Features of iterations that aren't closed count as taken up. Other closed ones are left
      // out, since their features are to be returned as well.
      const otherIterations = await tx
        .selectFrom('iterations')
        .select('features')
        .where('project_id', '=', project_id)
        .where('status', '<>', 'closed')
        .execute()
      // Read anew for each closed iteration, so it includes what this loop has inserted already.
      // If two closed iterations list feature f1, the first one handled adds it and the second
      // finds it here and skips it. Items count whatever their status is.
      const backlogItems = await tx
        .selectFrom('backlog')
        .select('source_id')
        .where('project_id', '=', project_id)
        .where('source_type', '=', 'feature_selection')
        .execute()
      const takenUpIds = new Set([
        ...otherIterations.flatMap(other => (JSON.parse(other.features) as Feature[]).map(({ id }) => id)),
        ...backlogItems.map(({ source_id }) => source_id),
      ])

      // The feature's id becomes source_id, which the check above compares, while the item gets a
      // new id of its own.
      for (const { id, name, description } of JSON.parse(features) as Feature[]) {
        if (takenUpIds.has(id)) continue
        await tx
          .insertInto('backlog')
          .values({
            id: newId('item'),
            project_id,
            kind: 'feature',
            title: name,
            description,
            status: 'open',
            source_type: 'feature_selection',
            source_id: id,
            created_iteration: number,
            target_iteration: null,
          })
          .execute()
      }
    }
  },
}
