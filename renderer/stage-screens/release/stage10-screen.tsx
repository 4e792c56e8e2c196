/** Stage 10: the version that has passed every test goes to production, once somebody has typed that it shall. */
import { useState } from 'react'
import { isShown, Middle, Pane, PaneBody, PanesWithRail, StageLoading, StagePage } from '../common'
import { Actions10, type Dialog10 } from './actions'
import { DeployDialog } from './dialogs/deploy-dialog'
import { NotesDialog } from './dialogs/notes-dialog'
import { RedeployDialog } from './dialogs/redeploy-dialog'
import { RollbackDialog } from './dialogs/rollback-dialog'
import { ScheduleDialog } from './dialogs/schedule-dialog'
import { Header10 } from './header'
import { Locked } from './locked'
import { Notices10 } from './notices'
import { Checklist } from './plan/checklist'
import { ReleaseSteps } from './plan/release-steps'
import { Rail } from './rail/rail'
import { SetupDialog } from './setup/setup-dialog'
import styles from './stage10-screen.module.css'
import { type LoadedStage10, useStage10 } from './use-stage10'
import { hasNewer, isShowingRelease } from './words'

const DIALOGS: Record<Dialog10, typeof DeployDialog> = {
  confirm: DeployDialog,
  schedule: ScheduleDialog,
  rollback: RollbackDialog,
  redeploy: RedeployDialog,
  setup: SetupDialog,
  notes: NotesDialog,
}

export function Stage10Screen({ projectId }: { projectId: string }) {
  const handle = useStage10(projectId)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

function Loaded({ handle }: { handle: LoadedStage10 }) {
  const [dialog, setDialog] = useState<Dialog10 | null>(null)
  const Dialog = dialog && DIALOGS[dialog]
  const { phase, production } = handle.state
  const rail = (
    <Rail
      handle={handle}
      onSetup={() => setDialog('setup')}
      onRollback={() => setDialog('rollback')}
      onEditNotes={() => setDialog('notes')}
    />
  )
  return (
    <>
      <StagePage
        handle={handle}
        withoutRuns
        actions={<Actions10 handle={handle} onDialog={setDialog} />}
        head={<Header10 handle={handle} />}
        goOn={handle.goOn}
        notices={<Notices10 handle={handle} onRedeploy={() => setDialog('redeploy')} />}
      >
        {phase !== 'locked' ? (
          <PanesWithRail>
            <Pane aria-label="Pre-flight and release">
              <PaneBody flush label={hasButtons(handle) ? undefined : 'Plan'}>
                <Plan handle={handle} />
              </PaneBody>
            </Pane>
            {rail}
          </PanesWithRail>
        ) : production.live ? (
          <PanesWithRail>
            <Pane aria-label="What production waits for">
              <PaneBody className={styles.waiting}>
                <Locked state={handle.state} />
              </PaneBody>
            </Pane>
            {rail}
          </PanesWithRail>
        ) : (
          <Middle>
            <Locked state={handle.state} />
          </Middle>
        )}
      </StagePage>
      {Dialog && <Dialog handle={handle} onClose={() => setDialog(null)} />}
    </>
  )
}

/** The longest name in both lists, so that what explains them stands under each other. Those of a release have numbers. */
const NAME_WIDTH = { plan: 252, release: 274 }

/** Logs to open, or a way to mend what the checklist has found. */
const hasButtons = ({ state }: LoadedStage10): boolean =>
  isShowingRelease(state) ||
  state.preflight.some(
    ({ passed, toolId, stageNumber, asks }) => passed === false && (toolId || stageNumber || asks),
  )

/** What happens comes first; what was looked at before it, behind it. */
function Plan({ handle }: { handle: LoadedStage10 }) {
  const isRelease = isShowingRelease(handle.state)
  const nameWidth = NAME_WIDTH[isRelease ? 'release' : 'plan']
  const checklist = <Checklist key="checklist" handle={handle} nameWidth={nameWidth} />
  const steps = <ReleaseSteps key="steps" handle={handle} nameWidth={nameWidth} />
  // Once a newer version is there, what may hold it up is next.
  const isOver = handle.state.phase === 'live' && hasNewer(handle.state)
  return isRelease && !isOver ? [steps, checklist] : [checklist, steps]
}
