// A phase named what it takes out of the product. A feature may get another name meanwhile, so its id stands there now.

import type { ListedFeature } from '../../../main/session/records'
import type { Migration } from '../records'

interface Effect {
  ids: Record<string, string>
  takesOut: string[]
}

export const takenOutById: Migration = {
  number: 27,
  name: 'what a phase takes out of the product, by its id',
  async up(tx) {
    const phases = await tx
      .selectFrom('phases')
      .select(['id', 'project_id', 'iteration', 'effect'])
      .where('status', '<>', 'merged')
      .execute()
    for (const { id, project_id, iteration, effect: stored } of phases) {
      const effect: Effect = JSON.parse(stored)
      if (!effect.takesOut.length) continue

      const { features } = await tx
        .selectFrom('iterations')
        .select('features')
        .where('project_id', '=', project_id)
        .where('number', '=', iteration)
        .executeTakeFirstOrThrow()
      const samePlan = await tx
        .selectFrom('phases')
        .select('effect')
        .where('project_id', '=', project_id)
        .where('iteration', '=', iteration)
        .execute()
      const chosen: ListedFeature[] = JSON.parse(features)
      const ids = new Map([
        ...chosen.map(feature => [feature.name, feature.id] as const),
        // The plan calls a feature as the phase does that has built it.
        ...samePlan.flatMap(phase => Object.entries((JSON.parse(phase.effect) as Effect).ids)),
      ])
      const takesOut = effect.takesOut.flatMap(name => ids.get(name) ?? [])
      await tx
        .updateTable('phases')
        .set({ effect: JSON.stringify({ ...effect, takesOut }) })
        .where('id', '=', id)
        .execute()
    }
  },
}
