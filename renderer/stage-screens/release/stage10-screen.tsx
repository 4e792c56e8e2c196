/** Stage 10: sends the version that has passed every test to production. Somebody has to confirm that by typing a word. */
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
import { hasNewerVersion, isShowingRelease } from './words'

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
  const openDialog = (name: Dialog10) => () => setDialog(name)
  const rail = (
    <Rail
      handle={handle}
      onSetup={openDialog('setup')}
      onRollback={openDialog('rollback')}
      onEditNotes={openDialog('notes')}
    />
  )

  function panes() {
    if (phase !== 'locked') {
      return (
        <PanesWithRail>
          <Pane aria-label="Pre-flight and release">
            <PaneBody flush label={hasButtons(handle) ? undefined : 'Plan'}>
              <Plan handle={handle} />
            </PaneBody>
          </Pane>
          {rail}
        </PanesWithRail>
      )
    }
    if (production.live) {
      return (
        <PanesWithRail>
          <Pane aria-label="What production waits for">
            <PaneBody className={styles.waiting}>
              <Locked state={handle.state} />
            </PaneBody>
          </Pane>
          {rail}
        </PanesWithRail>
      )
    }
    return (
      <Middle>
        <Locked state={handle.state} />
      </Middle>
    )
  }

  return (
    <>
      <StagePage
        handle={handle}
        withoutRuns
        actions={<Actions10 handle={handle} onDialog={setDialog} />}
        head={<Header10 handle={handle} />}
        goOn={handle.goOn}
        notices={<Notices10 handle={handle} onRedeploy={openDialog('redeploy')} />}
      >
        {panes()}
      </StagePage>
      {Dialog && <Dialog handle={handle} onClose={() => setDialog(null)} />}
    </>
  )
}

/**
 * In pixels, the width of the longest name in the checklist and the steps: both lists get it, so that their explanations
 * are aligned. The steps of a release have numbers before their names.
 */
const NAME_WIDTH = { plan: 252, release: 274 }

/** Whether the lists hold something to press: logs that open, or buttons beside failed checks. */
const hasButtons = ({ state }: LoadedStage10): boolean =>
  isShowingRelease(state) ||
  state.preflight.some(
    ({ passed, toolId, stageNumber, asks }) => passed === false && (toolId || stageNumber || asks),
  )

/** The checklist and the steps. Whichever the user should look at next comes first. */
function Plan({ handle }: { handle: LoadedStage10 }) {
  const isRelease = isShowingRelease(handle.state)
  const nameWidth = NAME_WIDTH[isRelease ? 'release' : 'plan']
  const checklist = <Checklist key="checklist" handle={handle} nameWidth={nameWidth} />
  const steps = <ReleaseSteps key="steps" handle={handle} nameWidth={nameWidth} />
  // Once there is a newer version to release, its checklist matters more than how the last release went.
  const isNextReady = handle.state.phase === 'live' && hasNewerVersion(handle.state)
  return isRelease && !isNextReady ? [steps, checklist] : [checklist, steps]
}
