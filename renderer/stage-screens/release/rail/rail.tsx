/** The right pane: what runs in production, what the next release brings, and all releases so far. */
import { Settings } from 'lucide-react'
import { Button, Pane, PaneBody, PaneHead } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { History, type PastDeployment } from '../../common/deploy/environment'
import { dayOrTime } from '../../common/deploy/times'
import type { LoadedStage10 } from '../use-stage10'
import { nameOf } from '../words'
import { NotesCard } from './notes-card'
import { ProductionCard } from './production-card'

/**
 * The dialogs belong to the parent; the pane only passes these on or calls them from its buttons.
 */
interface RailProps {
  handle: LoadedStage10
  onSetup: () => void
  onRollback: () => void
  onEditNotes: () => void
}

/**
 * The link in the head is for changing a setup that exists; a first setup starts from the button
 * in ProductionCard. It stays visible but disabled while `configProblem` is set, and a locked
 * phase hides it unless something is live.
 */
export function Rail({ handle, onSetup, onRollback, onEditNotes }: RailProps) {
  const { config, configProblem, phase, production } = handle.state
  return (
    <Pane aria-label="Production">
      <PaneHead title="Production">
        {config && (phase !== 'locked' || production.live) && (
          <StageActionsGuard allow="canDeploy">
            <Button
              variant="link"
              icon={Settings}
              disabled={handle.busy || configProblem !== null}
              onClick={onSetup}
            >
              Setup
            </Button>
          </StageActionsGuard>
        )}
      </PaneHead>
      <PaneBody flush>
        <ProductionCard handle={handle} onSetup={onSetup} onRollback={onRollback} />
        <NotesCard handle={handle} onEdit={onEditNotes} />
        <History title="Releases" none="Nothing has been released yet." deployments={pastReleases(handle)} />
      </PaneBody>
    </Pane>
  )
}

/** Several releases may have had the same version. Of those, the newest successful one counts as live. */
function pastReleases({ state: { releases, production, phase } }: LoadedStage10): PastDeployment[] {
  // `find` takes the first match, so this counts on `releases` being sorted with the newest first.
  // After v5, v6 and a rollback to v5, the rollback is live and the first v5 counts as replaced.
  // With nothing live, no version matches and this is undefined.
  const live = releases.find(
    ({ result, version }) => result === 'succeeded' && version === production.live?.version,
  )
  // Compares the object itself and not the version, because an older release of the same version
  // must not count as live too.
  const stateOf = (release: (typeof releases)[number]): PastDeployment['state'] => {
    if (release === live) return 'live'
    // The record still says `in_progress` after a release was cut off; only the phase tells the
    // two apart.
    if (release.result === 'in_progress') return phase === 'interrupted' ? 'interrupted' : 'running'
    // A success that isn’t live has been replaced. The remaining results are passed on as they
    // are.
    return release.result === 'succeeded' ? 'replaced' : release.result
  }
  // The deployment’s id identifies the row, since a version can occur more than once. The order of
  // `releases` is kept.
  return releases.map(release => ({
    id: release.deploymentId,
    version: nameOf({ releases }, release.version),
    text: [release.rollbackOf && 'Rollback', dayOrTime(release.createdAt)].filter(Boolean).join(' · '),
    state: stateOf(release),
  }))
}
