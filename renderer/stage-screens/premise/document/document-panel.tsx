/** Shows one of the stage’s two documents. The user can read it, comment on it, compare its last versions, or edit it. */
import { ArrowLeftRight, Download, FileText, LoaderCircle, Pencil } from 'lucide-react'
import { useState } from 'react'
import type { Artifact } from '../../../../main/session/records'
import type { DocumentName, Stage01Phase } from '../../../../main/stages/definition/premise/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { DiffView } from '../../../library/diffs/diff-view'
import { useApi } from '../../../ui/data'
import { Button, cx, Icon, InlineAlert, Loading, Pill, Tabs } from '../../../ui/kit'
import { CommentableMarkdown, openTab, Pane, PaneBody, useStageAgent } from '../../common'
import styles from './document-panel.module.css'
import { EditForm } from './edit-form'
import { documentOf, emptyText } from './rights'
import { type DocumentEdit, useEditor } from './use-editor'

type View = 'document' | 'changes' | 'raw'

interface DocumentPanelProps {
  projectId: string
  brainstorm: Artifact | null
  /**
   * Either document may be null on its own; the link to the other one appears only when both
   * exist.
   */
  spec: Artifact | null
  /** The documents are only remembered from an earlier time: there may be newer ones. */
  remembered: boolean
  doc: DocumentName
  onDoc: (doc: DocumentName) => void
  phase: Stage01Phase
  /** The agent is at work. */
  working: boolean
  /**
   * Goes on to the commentable document only; the raw text and the comparison don’t use it.
   */
  changeRequest: ChangeRequest | null
  /**
   * Null hides the edit button altogether. When it is set, a text in `unavailable` keeps the
   * button visible but disabled, with that text as its title.
   */
  edit: DocumentEdit | null
}

/**
 * The parent decides which document is shown, while the panel keeps the chosen view. The
 * artifact’s id and version drive the loading of the content and the comparison, and the loaded
 * content feeds the editor. `body` then picks the one thing to show.
 */
export function DocumentPanel({
  projectId,
  brainstorm,
  spec,
  remembered,
  doc,
  onDoc,
  phase,
  working,
  changeRequest,
  edit,
}: DocumentPanelProps) {
  const artifact = documentOf({ brainstorm, spec }, doc)
  // Zero stands for no document. Versions 0 and 1 both have nothing before them, so they disable
  // the tab with the changes.
  const version = artifact?.currentVersion ?? 0
  // What the user picked last, which may not fit the document at hand: 'changes' can still be
  // chosen after a switch to a document at v1. `openTab` therefore gets this together with the
  // tabs, and drawing goes by its result, `view`.
  const [chosenView, setChosenView] = useState<View>('document')
  const comments = useComments(artifact)

  // While a new version is loaded, the last one stays, so that readers don’t lose their place.
  const content = useApi(
    'pipeline.getArtifactContent',
    artifact && (() => window.plovin!.pipeline.getArtifactContent(artifact.id)),
    [artifact?.id],
    { asOf: String(version) },
  )
  // The comparison is requested only once its tab is chosen, and always covers the last step: at
  // version 3 it asks for 2 against 3. A version above 1 implies an artifact, which the assertion
  // in the request depends on.
  const isComparing = chosenView === 'changes' && version > 1
  const diff = useApi(
    'pipeline.getArtifactDiff',
    isComparing && (() => window.plovin!.pipeline.getArtifactDiff(artifact!.id, version - 1, version)),
    [artifact?.id, version],
  )
  // The key holds project and document, so a draft of one document isn’t taken for the other’s.
  // `current` counts as up to date only if it isn’t remembered from earlier and no loading or
  // refreshing is under way.
  const editor = useEditor(edit, {
    key: `${projectId}:${doc}`,
    current: content.data,
    isUpToDate: !remembered && !content.loading && !content.refreshing,
  })
  // What the user has just saved is shown at once, and not only when it has been loaded again.
  const text = (content.refreshing && editor.savedText) || content.data

  const tabs = [
    { id: 'document' as const, label: doc },
    {
      id: 'changes' as const,
      label: version > 1 ? `Changes v${version - 1} → v${version}` : 'Changes',
      disabled: version <= 1,
    },
    { id: 'raw' as const, label: 'Raw markdown', disabled: !artifact },
  ]
  const view = openTab(tabs, chosenView)

  // The form replaces the body in any view, so the view is set back to the document: the tab
  // matches while editing, and the document is what shows once the form closes.
  const openEditor = () => {
    setChosenView('document')
    void editor.open()
  }

  // The order of the checks matters. An open draft comes before the loading state, so the form
  // isn’t taken away when the content loads again. Past loading, a null text means there is
  // nothing to show but the error. If an older text is still there, it stays readable and the
  // error stands above it instead.
  function body() {
    if (!artifact) return <NoDocument doc={doc} isBeingWritten={working && WRITING_PHASES.has(phase)} />
    if (editor.draft) {
      return (
        <EditForm
          editor={editor}
          file={doc}
          version={version}
          approved={artifact.approval === 'approved'}
          unavailable={edit?.unavailable ?? null}
        />
      )
    }
    if (content.loading) return <Loading>Loading {doc}…</Loading>
    if (text === null) return <InlineAlert tone="danger">{content.error}</InlineAlert>
    if (view === 'raw') return <pre className={styles.raw}>{text}</pre>
    if (view === 'changes') return <DiffView state={diff} />
    return (
      <CommentableMarkdown
        artifact={artifact}
        source={text}
        comments={comments}
        changeRequest={changeRequest}
      />
    )
  }

  const otherDoc: DocumentName = doc === 'SPEC.md' ? 'brainstorm.md' : 'SPEC.md'
  return (
    <Pane aria-label="Documents">
      <Tabs
        tabs={tabs}
        value={view}
        onChange={setChosenView}
        label="Document views"
        className={styles.tabs}
        actions={
          artifact && (
            <>
              {edit && (
                <Button
                  size="sm"
                  variant="ghost"
                  icon={Pencil}
                  loading={editor.busy === 'opening'}
                  disabled={edit.unavailable !== null || editor.draft !== null || text === null}
                  title={edit.unavailable ?? `Edit ${doc} yourself: it becomes v${version + 1}`}
                  onClick={openEditor}
                >
                  Edit
                </Button>
              )}
              <DownloadButton artifactId={artifact.id} doc={doc} />
            </>
          )
        }
      />
      <PaneBody className={cx(styles.body, !artifact && styles.nothing)}>
        {artifact && (
          <div className={styles.standing}>
            <Pill mono>
              v{version} · {artifact.approval === 'approved' ? 'approved' : 'draft'}
            </Pill>
            {brainstorm && spec && (
              <Button variant="link" icon={ArrowLeftRight} onClick={() => onDoc(otherDoc)}>
                Open {otherDoc}
              </Button>
            )}
          </div>
        )}
        {!editor.draft && editor.error && <InlineAlert tone="danger">{editor.error.message}</InlineAlert>}
        {content.error && text !== null && <InlineAlert tone="danger">{content.error}</InlineAlert>}
        {body()}
      </PaneBody>
    </Pane>
  )
}

/**
 * Keeps its own loading state, so a running download doesn’t redraw the panel or block its other
 * buttons.
 */
function DownloadButton({ artifactId, doc }: { artifactId: string; doc: DocumentName }) {
  const [isDownloading, setDownloading] = useState(false)
  const download = async () => {
    setDownloading(true)
    // The catch turns a rejection into null, so the next line runs in either case and the button
    // stops loading.
    await window.plovin!.pipeline.downloadArtifact(artifactId).catch(() => null)
    setDownloading(false)
  }
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={Download}
      title={`Download ${doc}`}
      loading={isDownloading}
      onClick={download}
    >
      Download
    </Button>
  )
}

/** In these phases the agent’s next turn may write the missing document. */
const WRITING_PHASES: ReadonlySet<Stage01Phase> = new Set(['answering', 'spec_questions'])

/**
 * The spinner replaces the file icon only when the agent works in a phase listed in
 * `WRITING_PHASES`. The sentence below depends on the document and the agent’s name alone, so it
 * has to hold in both situations.
 */
function NoDocument({ doc, isBeingWritten }: { doc: DocumentName; isBeingWritten: boolean }) {
  const agent = useStageAgent()
  return (
    <div className={styles.empty}>
      <Icon
        icon={isBeingWritten ? LoaderCircle : FileText}
        size={20}
        className={isBeingWritten ? styles.spin : undefined}
      />
      <p>{emptyText(doc, agent.name)}</p>
    </div>
  )
}
