/** Moving a project to the newest version of its template. */
import type { Project, TemplatePlan } from '../../../main/session/records'
import { useAction } from '../../ui/data'

/** Codes of errors which say that the plan on the screen is out of date. */
export const STALE_PLAN_CODES: ReadonlySet<string> = new Set([
  'template_changed',
  'template_sync_blocked',
  'template_unavailable',
  'conflict',
])

/** `onDone` has to load the plan and the project again. It is also called when the plan was out of date. */
export function useTemplateResync(
  project: Pick<Project, 'id'>,
  sync: Pick<TemplatePlan, 'toVersion'>,
  onDone: () => void,
) {
  const { busy, error, run } = useAction<'resync'>()

  const resync = async () => {
    const result = await run(
      'resync',
      () => window.plovin!.pipeline.applyTemplateSync(project.id, sync.toVersion),
      'Couldn’t resync the pipeline.',
    )
    if (result.ok || STALE_PLAN_CODES.has(result.error.code)) onDone()
    return result.ok
  }

  return { busy: busy !== null, error, resync }
}
