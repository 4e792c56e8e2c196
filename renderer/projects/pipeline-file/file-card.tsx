/** In a project's rail: what is happening to its pipeline file, and what the user has to decide about it. */
import { FileDiff, FileWarning, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { Project } from '../../../main/session/records'
import { useConnectivity } from '../../ui/data'
import { Button, InlineAlert, StatusDot } from '../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../ui/session'
import { NoticeCard, NoticeHint } from '../changes'
import { useFileActions } from './actions'
import { PipelineFileDialog } from './file-dialog'
import { IssueList } from './issue-list'
import { type FileNotice, fileNotice, planLine } from './words'

interface PipelineFileCardProps {
  /**
   * The project whose pipeline the file is compared with. Its id goes into both actions, and its
   * stages are what the dialog shows the changes against.
   */
  project: Project
  state: PipelineFileState | null
  /** Has to load the project again, since it has taken over the file. */
  onChanged: () => void
  /** Compares the file with the project again. */
  refresh: () => void
}

/**
 * Shows one thing at a time, and the first case that applies wins: a waiting pull request, a
 * decision for the user, an error, then work in progress. Changing the order changes what hides
 * what; a notice, for example, hides an error.
 */
export function PipelineFileCard({ project, state, onChanged, refresh }: PipelineFileCardProps) {
  const { online } = useConnectivity()
  const notice = fileNotice(state)
  if (!state || state.unsupported) return null
  // Skipped while something is running, so that a notice, an error or the busy line can take its
  // place until the work is over.
  if (state.waitsAt && !state.busy) return <WaitingNote state={state} />
  if (notice) {
    return (
      <FileNoticeCard
        project={project}
        state={state}
        notice={notice}
        onChanged={onChanged}
        refresh={refresh}
      />
    )
  }
  // Offline the error isn't shown, and at most the busy line below remains. Retry only compares
  // again, and is locked while the main process is already at work.
  if (state.error && online) {
    return (
      <InlineAlert
        tone="danger"
        title={`${PIPELINE_FILE_PATH} isn’t in sync`}
        actions={
          <Button variant="link" icon={RefreshCw} disabled={Boolean(state.busy)} onClick={refresh}>
            Retry
          </Button>
        }
      >
        {state.error}
      </InlineAlert>
    )
  }
  // busy is the text of the current work and not a flag. Without one, the empty value is returned
  // and React shows nothing.
  return state.busy && <BusyLine text={state.busy} />
}

/**
 * waitsAt is both the sign that a pull request is open and its address, so this may only be
 * rendered when it is set, as the card checks.
 */
const WaitingNote = ({ state: { base, path, waitsAt } }: { state: PipelineFileState }) => (
  <InlineAlert tone="info" title={`${path} waits in a pull request`}>
    {base} is protected on GitHub: it gets this project’s pipeline once somebody merges{' '}
    <a href={waitsAt} target="_blank" rel="noreferrer">
      the pull request
    </a>
    .
  </InlineAlert>
)

/**
 * The status role lets screen readers announce the text when it changes, without taking the focus.
 */
const BusyLine = ({ text }: { text: string }) => (
  <StatusDot role="status" tone="accent" pulse title={text}>
    {text}
  </StatusDot>
)

/**
 * Narrows state to one that exists, which holds because the card has returned for null before it
 * gets here.
 */
interface FileNoticeCardProps extends PipelineFileCardProps {
  state: PipelineFileState
  notice: FileNotice
}

function FileNoticeCard({ project, state, notice, onChanged, refresh }: FileNoticeCardProps) {
  // The dialog also needs a plan, so it disappears when a new comparison leaves none, even while
  // this is still true.
  const [open, setOpen] = useState(false)
  // Called once here and handed on to the dialog, so both share one busy and one error. An action
  // started in the dialog locks the card's button too, and an error shows in the dialog while that
  // is open, otherwise in the card.
  const actions = useFileActions(project, state, onChanged, refresh)
  const isInvalid = notice.kind === 'invalid'
  // For an invalid file a plan is ignored. There is then nothing to review or apply: the card
  // lists the file's problems and offers only to overwrite it.
  const plan = isInvalid ? null : state.plan
  // Whatever the main process does with the file by itself, as when it writes it after a change of the project.
  const isSyncing = Boolean(state.busy && !actions.busy)
  // An action of the user's own isn't counted as syncing. When "keep" runs and state.busy is set
  // as well, isSyncing is false and the button shows its spinner; when only state.busy is set, the
  // button is disabled.
  return (
    <NoticeCard
      tone={isInvalid ? 'danger' : 'warning'}
      label="Pipeline file"
      icon={FileWarning}
      title={notice.title}
      description={notice.description}
      actions={
        <>
          {!isInvalid && (
            <Button size="sm" icon={FileDiff} disabled={!plan} onClick={() => setOpen(true)}>
              Review changes
            </Button>
          )}
          <StageActionsGuard>
            <OnlineButton
              variant={isInvalid ? 'secondary' : 'ghost'}
              size="sm"
              loading={actions.busy === 'keep'}
              disabled={actions.busy === 'apply' || isSyncing}
              onClick={actions.keep}
            >
              {isInvalid ? 'Overwrite with Plovin’s pipeline' : 'Keep Plovin’s pipeline'}
            </OnlineButton>
          </StageActionsGuard>
        </>
      }
    >
      {isInvalid && <IssueList label="Problems in the file" issues={state.file?.issues ?? []} />}
      {plan && <NoticeHint note={planLine(plan)} />}
      <NoticeHint blocked={plan?.blocked[0]?.reason} />
      {actions.error && !open && <InlineAlert tone="danger">{actions.error}</InlineAlert>}
      {open && plan && (
        <PipelineFileDialog
          project={project}
          state={state}
          plan={plan}
          actions={actions}
          onClose={() => setOpen(false)}
        />
      )}
    </NoticeCard>
  )
}
