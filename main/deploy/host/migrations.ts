// Migrations go on when their release is canceled or cut off. Where the live version had to stop for them, since it has the
// stored data for itself, no version may come to that data before they have ended: two databases at once could ruin it.

import { shellQuoted } from '../../core/process'
import { StepError } from '../steps/errors'
import { shortHash, stackName } from '../steps/names'
import type { StepContext } from '../steps/records'
import { onHost } from './on-host'

/** The name of the container in which the project's migrations run. */
export const migrationsName = ({ project }: Pick<StepContext, 'project'>): string =>
  `${stackName(project, 'production')}-migrations-${shortHash(project.id)}`

/** The label by which that container is found. */
export const migratesLabel = ({ project }: Pick<StepContext, 'project'>): string =>
  `plovin.migrates=${project.id}`

/** Most migrations have ended by then, and whoever quits the application doesn't wait for longer. */
const PATIENCE_MS = 60_000

/** Waits until no migration works on the stored data any more. */
export async function untilMigrated(context: StepContext, patienceMs = PATIENCE_MS): Promise<void> {
  const running = `docker ps -q --filter ${shellQuoted(`label=${migratesLabel(context)}`)}`
  // The advice is in the message itself: where a version can't be put back, the causes of the error aren't shown.
  const late = new StepError(
    `Migrations still work on the stored data, and no version can start before they have ended. If they hang, end them on ${context.plan.host}: docker stop ${migrationsName(context)}`,
  )
  await onHost(context, `all=$(${running}); [ -z "$all" ] || docker wait $all`, {
    echo: false,
    timeoutMs: patienceMs,
    late,
  })
}
