/** The stages that new projects go through: the workspace's templates, and beside them the one that is edited. */
import { ChevronDown, LayoutTemplate, Plus, Repeat, TriangleAlert, Upload, Workflow } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { wantedTemplate } from '../../projects/navigation'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import type { TemplateDraft } from '../../projects/template-model'
import { NEEDS_CONNECTION, useConnectivity, useStable } from '../../ui/data'
import { useDiscardGuard } from '../../ui/frame/discard-guard'
import { Button, EmptyState, InlineAlert, Loading, MenuButton, MenuItem, Topbar } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { type Notice, useEditing } from './data/editing'
import {
  copyOf,
  emptyDraft,
  type ImportedTemplate,
  importTemplate,
  linearDraft,
  loopDraft,
  TEMPLATE_FILES,
} from './data/new-drafts'
import { useTemplates } from './data/templates'
import { metaLine, nameOf } from './data/words'
import { TemplateEditor } from './editor/template-editor'
import { useTemplateItems } from './list/template-items'
import { TemplateList } from './list/template-list'
import { PreviewDialog } from './preview/preview-dialog'
import styles from './templates-screen.module.css'

/**
 * Takes precedence over the offline note as the reason why saving is blocked, since a connection
 * wouldn't help.
 */
const UNSUPPORTED_SAVE = 'The Pipeline API doesn’t store templates yet, so changes can’t be saved.'

/** True also while it isn't known: the services refuse whoever may not. */
function useCanManage() {
  const { me } = useWorkspace()
  // The fallback is for a missing `me` only: a permission that is false stays false.
  return me?.permissions.canManageTemplates ?? true
}

/** Other screens can lead here for one template. That is taken out of the history at once: going back must not open it again. */
function useWantedTemplate(isLoaded: boolean, select: (id: string) => void) {
  const { state, pathname } = useLocation()
  const navigate = useNavigate()
  const wantedId = wantedTemplate(state)
  // An effect event sees the latest `select` and `pathname` without being a dependency. The effect
  // below therefore runs again only when the list gets loaded or another template is wanted, not
  // after each render.
  const fulfil = useEffectEvent((id: string) => {
    // This may only bring up the question about unsaved changes. The history is cleared without
    // waiting for the answer, so “Keep editing” uses up the wish as well.
    select(id)
    void navigate(pathname, { replace: true, state: null })
  })
  useEffect(() => {
    // An id that comes before the list stays in the history state, and the effect runs again once
    // `isLoaded` turns true.
    if (isLoaded && wantedId) fulfil(wantedId)
  }, [isLoaded, wantedId])
}

/**
 * Connects the parts: `useTemplates` has what is stored, `useEditing` what is being edited, and
 * the list and the editor get both from here. Whatever would put another template into the editor
 * goes through `guard`, except `startOver`, which the editor's reload calls directly. Typing,
 * saving and publishing go straight to `editing`.
 */
export function TemplatesScreen() {
  const canManage = useCanManage()
  const shelf = useTemplates()
  const { templates, supported, loaded } = shelf
  const editing = useEditing(shelf, canManage)
  // `draft` is what the editor shows, and `base` the same template as it is stored. Null: it is a new one.
  const { draft, base, dirty, selectedId } = editing
  const toolStatus = useToolStatuses()
  const { online } = useConnectivity()
  // A new template has no `base`, and so nobody who updated it.
  const editorName = useMemberName(base?.updatedBy)
  // Gets the draft too, so that the list can show a template that isn't stored yet and mark the
  // one with unsaved changes.
  const items = useTemplateItems({ templates, supported, draft, dirty })
  const [query, setQuery] = useState('')
  const [isPreviewOpen, setPreviewOpen] = useState(false)

  // Asks only about changes that could have been saved. With a service that stores no templates,
  // or for someone who may not manage them, leaving goes ahead at once. The question uses the name
  // as edited: “Standard MVP” renamed to “Ours” is asked about as “Ours”.
  const { dialog, guard } = useDiscardGuard({
    hasChanges: supported && canManage && dirty,
    name: draft ? nameOf(draft) : '',
    discard: editing.discard,
  })
  // The way in for templates made from scratch, by copying, from a pipeline kind or from a file.
  // The notice travels with the draft, so it appears only if the draft is really opened and not
  // when the person keeps editing.
  const openNew = (newDraft: TemplateDraft, notice: Notice | null = null) =>
    guard(() => editing.openNew(newDraft, notice))
  const select = useStable((id: string | null) => {
    // Picking the template that is already open does nothing. Otherwise a click on its entry would
    // ask to discard the changes just to open it again.
    if (id !== null && id !== selectedId) guard(() => editing.openStored(id))
  })
  useWantedTemplate(loaded, select)
  const startFromScratch = useStable(() => openNew(emptyDraft()))

  const offlineNote = online ? null : NEEDS_CONNECTION
  return (
    <>
      <Topbar
        crumbs={[{ label: 'Templates' }]}
        actions={
          canManage && (
            <>
              <ImportButton
                disabled={!loaded}
                takenNames={templates.map(({ name }) => name)}
                onImported={openNew}
                onRefused={editing.showNotice}
              />
              <NewTemplate
                primary={!dirty && base?.status !== 'draft'}
                disabled={!loaded}
                onLinear={() => openNew(linearDraft(templates[0]))}
                onLoop={() => openNew(loopDraft(templates[0]))}
              />
            </>
          )
        }
      />
      {!loaded && <NotLoaded {...shelf} />}
      {loaded && !supported && (
        <InlineAlert tone="warning" className={styles.unsupported}>
          The Pipeline API doesn’t store templates yet. This is the built-in Standard MVP template. You can
          try the editor, but changes can’t be saved and new projects still use Standard.
        </InlineAlert>
      )}
      {loaded && (
        <div className={styles.columns}>
          <TemplateList
            items={items}
            selectedId={selectedId}
            query={query}
            canCreate={canManage}
            onQuery={setQuery}
            onSelect={select}
            onScratch={startFromScratch}
          />
          {draft ? (
            <TemplateEditor
              key={editing.editorKey}
              draft={draft}
              base={base}
              meta={metaLine(draft, base, supported, editorName)}
              editable={canManage}
              saveBlock={supported ? offlineNote : UNSUPPORTED_SAVE}
              dirty={dirty}
              busy={editing.busy}
              notice={editing.notice}
              otherTemplates={templates.filter(template => template !== base)}
              toolStatus={toolStatus}
              onChange={editing.change}
              onSave={editing.save}
              onPublish={editing.publish}
              onDuplicate={() => openNew(copyOf(draft))}
              onExport={editing.exportYaml}
              onPreview={() => setPreviewOpen(true)}
              onReload={editing.startOver}
              onDismiss={() => editing.showNotice(null)}
            />
          ) : (
            <NoTemplate
              canManage={canManage}
              notice={editing.notice}
              onDismiss={() => editing.showNotice(null)}
            />
          )}
        </div>
      )}
      {isPreviewOpen && draft && (
        <PreviewDialog draft={draft} toolStatus={toolStatus} onClose={() => setPreviewOpen(false)} />
      )}
      {dialog}
    </>
  )
}

type NotLoadedProps = Pick<ReturnType<typeof useTemplates>, 'loading' | 'error' | 'reload'>

/**
 * Looks at `loading` first, so that trying again replaces the old error with the loading text.
 */
const NotLoaded = ({ loading, error, reload }: NotLoadedProps) => (
  <div className={styles.middle}>
    {loading ? (
      <Loading>Loading templates…</Loading>
    ) : (
      <EmptyState
        icon={TriangleAlert}
        title="Couldn’t load templates"
        description={error}
        actions={<Button onClick={reload}>Try again</Button>}
      />
    )}
  </div>
)

/**
 * For a list that has loaded but leaves nothing to edit. The editor, which otherwise shows the
 * notice, isn't there then, so a refused import has to be told here.
 */
interface NoTemplateProps {
  canManage: boolean
  /** May say, for example, why a file couldn't be read. */
  notice: Notice | null
  onDismiss: () => void
}

const NoTemplate = ({ canManage, notice, onDismiss }: NoTemplateProps) => (
  <div className={styles.none}>
    {notice && (
      <InlineAlert tone={notice.tone} className={styles.unsupported} onDismiss={onDismiss}>
        {notice.text}
      </InlineAlert>
    )}
    <EmptyState
      icon={LayoutTemplate}
      title="No templates yet."
      description={canManage && 'Start one from scratch or import a template file (YAML or JSON).'}
      className={styles.middle}
    />
  </div>
)

interface ImportButtonProps {
  disabled: boolean
  /** The names of all templates: an imported one gets another. */
  takenNames: readonly string[]
  /**
   * Goes through the guard, so the imported draft may still be turned down in favour of the one
   * being edited.
   */
  onImported: (draft: TemplateDraft, notice: Notice) => void
  /**
   * Shows the reason and leaves the template in the editor as it is.
   */
  onRefused: (notice: Notice) => void
}

/**
 * The visible button clicks the hidden file input, whose change event starts `read`. That hands
 * the result to `finish`, which opens a draft or, without one, shows why there is none.
 */
function ImportButton({ disabled, takenNames, onImported, onRefused }: ImportButtonProps) {
  const picker = useRef<HTMLInputElement>(null)
  const [isImporting, setImporting] = useState(false)
  // By the time the file is read, there may be another template in the editor, and so other handlers.
  const finish = useStable(({ draft, notice }: ImportedTemplate) =>
    draft ? onImported(draft, notice) : onRefused(notice),
  )
  async function read(file: File) {
    setImporting(true)
    // A file that can't be used comes back as a notice without a draft. The names are those known
    // when the file was picked.
    const imported = await importTemplate(file, takenNames)
    setImporting(false)
    finish(imported)
  }

  return (
    <>
      <input
        ref={picker}
        type="file"
        accept={TEMPLATE_FILES}
        aria-label="Template file"
        hidden
        onChange={({ target }) => {
          // Must be taken before the value is emptied, because that also empties `files`. It is
          // undefined if nothing was picked.
          const file = target.files?.[0]
          // Without this, picking the same file again would go unnoticed.
          target.value = ''
          if (file) void read(file)
        }}
      />
      <Button icon={Upload} loading={isImporting} disabled={disabled} onClick={() => picker.current?.click()}>
        Import template
      </Button>
    </>
  )
}

interface NewTemplateProps {
  /** False while the editor has the page's primary button: there is only one. */
  primary: boolean
  /**
   * True until the list has loaded, because the new drafts are built from it.
   */
  disabled: boolean
  /**
   * Both kinds start from the first template, which is undefined if there are none.
   */
  onLinear: () => void
  onLoop: () => void
}

/**
 * The screen makes this button primary when nothing is unsaved and the open template isn't a
 * stored draft. A published template without changes gives primary. One typed letter, or a draft
 * that waits to be published, gives secondary. With no template at all, `base` has no status and
 * the button is primary too.
 */
const NewTemplate = ({ primary, disabled, onLinear, onLoop }: NewTemplateProps) => (
  <MenuButton
    variant={primary ? 'primary' : 'secondary'}
    icon={Plus}
    iconRight={ChevronDown}
    disabled={disabled}
    label="New template"
    align="right"
  >
    <MenuItem
      icon={Workflow}
      label="Linear pipeline"
      note="Runs once, premise to production"
      onClick={onLinear}
    />
    <MenuItem
      icon={Repeat}
      label="Loop pipeline"
      note="Re-enters at Plan after every release"
      onClick={onLoop}
    />
  </MenuButton>
)
