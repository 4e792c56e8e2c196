// Which version is live follows from when the deployments have ended. Their computers say that, and with a wrong clock
// an old version counted as live behind a newer one. None has ended before it began, or after the next one had begun.

import type { Migration } from '../records'

export const endsOfDeployments: Migration = {
  number: 28,
  name: 'the ends of deployments from computers with a wrong clock',
  async up(tx) {
    const deployments = await tx
      .selectFrom('deployments')
      .select(['id', 'project_id', 'environment', 'created_at', 'finished_at'])
      .orderBy('serial', 'desc')
      .execute()
    /** When the next deployment to the same place began. */
    const nextBegins = new Map<string, string>()
    for (const { id, project_id, environment, created_at, finished_at } of deployments) {
      const place = `${project_id} ${environment}`
      const latestEnd = nextBegins.get(place) ?? new Date().toISOString()
      nextBegins.set(place, created_at)
      if (finished_at === null) continue

      // A time that is too early or too late isn't the middle one.
      const [, possibleEnd = created_at] = [created_at, finished_at, latestEnd].sort()
      if (possibleEnd !== finished_at) {
        await tx.updateTable('deployments').set({ finished_at: possibleEnd }).where('id', '=', id).execute()
      }
    }
  },
}
