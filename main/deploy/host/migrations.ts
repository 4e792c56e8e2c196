// Migrations go on when their release is canceled or cut off. Where the live version had to stop for them, since it has the stored data
// for itself, no version may come to that data before they have ended: two databases at once could ruin it.

import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import { shortHash, stackName } from '../steps/names'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

/** The container that they run in. */
export const migrationsName = ({ project }: Pick<StepContext, 'project'>): string =>
  `${stackName(project, 'production')}-migrations-${shortHash(project.id)}`

/** The label of that container. */
export const migratesLabel = ({ project }: Pick<StepContext, 'project'>): string =>
  `plovin.migrates=${project.id}`

/** Most have ended by then, and who quits the application doesn't wait for longer. */
const PATIENCE_MS = 60_000

export async function untilMigrated(context: StepContext, patienceMs = PATIENCE_MS): Promise<void> {
  const running = `docker ps -q --filter ${shellQuoted(`label=${migratesLabel(context)}`)}`
  // What can't be put back is told without its causes, and some never end by themselves.
  const late = new StepError(
    `Migrations still work on the stored data, and no version can start before they have ended. If they hang, end them on ${context.plan.host}: docker stop ${migrationsName(context)}`,
  )
  await onHost(context, `all=$(${running}); [ -z "$all" ] || docker wait $all`, {
    echo: false,
    timeoutMs: patienceMs,
    late,
  })
}
