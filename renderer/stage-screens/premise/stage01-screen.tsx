/**
 * Stage 01: from the project’s premise to SPEC.md. The user answers an agent’s questions in a conversation, and reads the
 * documents that the agent writes beside it.
 */
import { useRef, useState } from 'react'
import type { DocumentName, Stage01View } from '../../../main/stages/definition/premise/records'
import { useStageAccess } from '../../ui/session'
import {
  CarriedBanner,
  FailedElsewhere,
  isShown,
  Panes,
  SentBack,
  SessionAgentProvider,
  StageLoading,
  StagePage,
  useAutoStart,
  useLacks,
} from '../common'
import { Actions } from './actions'
import { Conversation } from './conversation/conversation'
import { DocumentPanel } from './document/document-panel'
import { changeRequestOf, editUnavailable } from './document/rights'
import { Header } from './header'
import styles from './stage01-screen.module.css'
import { type LoadedStage01, useStage01 } from './use-stage01'

/**
 * All hooks here run before the early return, because React needs the same hooks in the same order
 * on each render. What needs a loaded state sits in `Loaded`, which mounts once `isShown` has
 * narrowed the handle.
 */
export function Stage01Screen({ projectId }: { projectId: string }) {
  const handle = useStage01(projectId)
  useAutoStart(handle, ({ phase }) => phase === 'not_started', handle.start)
  if (!isShown(handle)) return <StageLoading handle={handle} />
  return (
    <SessionAgentProvider model={handle.state.model}>
      <Loaded handle={handle} />
    </SessionAgentProvider>
  )
}

/** Errors that the conversation tells of already, where the stage would be started. */
const ERRORS_AT_START = ['agent_missing', 'vask_missing']

function Loaded({ handle }: { handle: LoadedStage01 }) {
  const { state, busy } = handle
  const { stage, phase, working, spec, brainstorm } = state
  const { canRun } = useStageAccess()
  const isLackShown = useLacks(stage).length > 0 && phase === 'not_started'
  // With a lack on show and the code 'agent_missing', the page gets a copy of the handle whose
  // error is null, so the same thing isn't told twice. The other children still get the handle
  // with its error. A missing code becomes '', which matches nothing in the list.
  const isErrorRepeated = isLackShown && ERRORS_AT_START.includes(handle.errorCode ?? '')
  // Shared by two children: the conversation receives the ref, and the actions focus the field
  // through it.
  const composer = useRef<HTMLTextAreaElement>(null)
  const [doc, setDoc] = useShownDocument(state)

  return (
    <StagePage
      handle={isErrorRepeated ? { ...handle, error: null } : handle}
      actions={<Actions handle={handle} onChange={() => composer.current?.focus()} />}
      head={<Header state={state} />}
      goOn={handle.retry}
      notices={
        <>
          <FailedElsewhere state={state} />
          <SentBack state={state} />
          <CarriedBanner
            stage={stage}
            artifactName="SPEC.md"
            busy={busy || !canRun}
            onRegenerate={handle.requestChanges}
          />
        </>
      }
    >
      <Panes className={styles.panes}>
        <Conversation handle={handle} composer={composer} onSelectDoc={setDoc} />
        <DocumentPanel
          projectId={state.projectId}
          brainstorm={brainstorm}
          spec={spec}
          remembered={handle.remembered}
          doc={doc}
          onDoc={setDoc}
          phase={phase}
          working={working !== null}
          changeRequest={changeRequestOf(state, handle, doc, busy)}
          edit={{
            // Opening and saving both use the document shown in this render, so they follow the
            // user's choice in the panel.
            open: () => handle.openEditor(doc),
            save: (content, etag) => handle.editDocument(doc, content, etag),
            unavailable: editUnavailable(state, doc, busy, canRun),
          }}
        />
      </Panes>
    </StagePage>
  )
}

/** The document that the panel shows. Whenever there is a new version of one, it turns to the newest document. */
function useShownDocument({ spec, brainstorm }: Pick<Stage01View, 'spec' | 'brainstorm'>) {
  // SPEC.md counts as the newest as soon as it exists, even when it was the brainstorm that got
  // the new version.
  const newest: DocumentName = spec ? 'SPEC.md' : 'brainstorm.md'
  // A missing document reads as "undefined": the first SPEC.md beside brainstorm version 2 turns
  // "undefined 2" into "1 2", which counts as a change.
  const versions = `${spec?.currentVersion} ${brainstorm?.currentVersion}`
  const [shown, setShown] = useState({ doc: newest, versions })
  // Setting state while rendering makes React render again at once, before the children see the
  // old choice. The condition ends this, since the versions stored are the current ones.
  if (shown.versions !== versions) setShown({ doc: newest, versions })
  // The choice is kept with the versions it was made for, so it lasts until either of them
  // changes. The cast checks nothing: callers must pass one of the two document names.
  return [shown.doc, (next: string) => setShown({ doc: next as DocumentName, versions })] as const
}
