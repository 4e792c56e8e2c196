/** The stages that new projects go through: the workspace's templates, and beside them the one that is edited. */
import { ChevronDown, LayoutTemplate, Plus, Repeat, TriangleAlert, Upload, Workflow } from 'lucide-react'
import { useDeferredValue, useMemo, useRef, useState } from 'react'
import type { PipelineTemplate } from '../../../main/session/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { type TemplateDraft, usageSummary } from '../../projects/template-model'
import { NEEDS_CONNECTION, useConnectivity, useStable } from '../../ui/data'
import { Button, EmptyState, InlineAlert, Loading, MenuButton, MenuItem, Topbar } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { type Notice, useEditing } from './data/editing'
import { useDiscardGuard } from './data/guard'
import { copyOf, emptyDraft, importTemplate, linearDraft, loopDraft, TEMPLATE_FILES } from './data/new-drafts'
import { useTemplates } from './data/templates'
import { loopOf, metaLine, nameOf } from './data/words'
import { TemplateEditor } from './editor/template-editor'
import { type TemplateItem, TemplateList } from './list/template-list'
import { PreviewDialog } from './preview/preview-dialog'
import styles from './templates-screen.module.css'

const UNSUPPORTED_SAVE = 'The Pipeline API doesn’t store templates yet, so changes can’t be saved.'

function useCanManage() {
  const { me } = useWorkspace()
  return me?.permissions.canManageTemplates ?? true
}

const itemOf = (template: PipelineTemplate, supported: boolean): TemplateItem => ({
  id: template.id,
  name: template.name,
  description: template.description ?? '',
  stages: template.stages,
  loop: loopOf(template),
  isDefault: template.isDefault,
  draft: template.status === 'draft',
  unsaved: false,
  usage: supported ? usageSummary(template) : 'Built in',
})

const edited = (item: TemplateItem, draft: TemplateDraft, unsaved: boolean): TemplateItem => ({
  ...item,
  name: draft.name,
  description: draft.description,
  stages: draft.stages,
  loop: loopOf(draft),
  unsaved,
})

const NEW_ITEM: TemplateItem = {
  id: null,
  name: '',
  description: '',
  stages: [],
  loop: null,
  isDefault: false,
  draft: true,
  unsaved: true,
  usage: 'Not used yet',
}

export function TemplatesScreen() {
  const canManage = useCanManage()
  const shelf = useTemplates()
  const { templates, supported, loaded } = shelf
  const editing = useEditing(shelf, canManage)
  const { draft, base, dirty, selectedId } = editing
  const toolStatus = useToolStatuses()
  const { online } = useConnectivity()
  const editor = useMemberName(base?.updatedBy)
  const [query, setQuery] = useState('')
  const [previewed, setPreviewed] = useState(false)
  const { dialog, guard } = useDiscardGuard({
    on: supported && canManage && dirty,
    name: draft ? nameOf(draft) : '',
    discard: editing.discard,
  })

  const begin = (next: TemplateDraft, notice: Notice | null = null) => guard(() => editing.open(next, notice))
  const select = useStable((id: string | null) => {
    if (id !== null && id !== selectedId) guard(() => editing.open(id))
  })

  const scratch = useStable(() => begin(emptyDraft()))

  // The list follows when there is time: a letter that is typed is drawn first where it is typed.
  const told = useDeferredValue(draft)
  const stored = useMemo(() => templates.map(template => itemOf(template, supported)), [templates, supported])
  const items = useMemo(() => {
    if (!told) return stored
    if (told.id === null) return [edited(NEW_ITEM, told, true), ...stored]
    return stored.map(item => (item.id === told.id ? edited(item, told, dirty) : item))
  }, [stored, told, dirty])

  return (
    <>
      <Topbar
        crumbs={[{ label: 'Templates' }]}
        actions={
          canManage && (
            <>
              <ImportButton
                disabled={!loaded}
                taken={templates.map(({ name }) => name)}
                onImported={begin}
                onRefused={editing.say}
              />
              <NewTemplate
                primary={!dirty && base?.status !== 'draft'}
                disabled={!loaded}
                onLinear={() => begin(linearDraft(templates[0]))}
                onLoop={() => begin(loopDraft(templates[0]))}
              />
            </>
          )
        }
      />
      {!loaded && (
        <div className={styles.middle}>
          {shelf.loading ? (
            <Loading>Loading templates…</Loading>
          ) : (
            <EmptyState
              icon={TriangleAlert}
              title="Couldn’t load templates"
              description={shelf.error}
              actions={<Button onClick={shelf.reload}>Try again</Button>}
            />
          )}
        </div>
      )}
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
            onScratch={scratch}
          />
          {draft ? (
            <TemplateEditor
              key={editing.round}
              draft={draft}
              base={base}
              meta={metaLine(draft, base, supported, editor)}
              editable={canManage}
              saveBlock={supported ? (online ? null : NEEDS_CONNECTION) : UNSUPPORTED_SAVE}
              dirty={dirty}
              busy={editing.busy}
              notice={editing.notice}
              others={templates.filter(template => template !== base)}
              toolStatus={toolStatus}
              onChange={editing.change}
              onSave={editing.save}
              onPublish={editing.publish}
              onDuplicate={() => begin(copyOf(draft))}
              onExport={editing.exportYaml}
              onPreview={() => setPreviewed(true)}
              onReload={editing.startOver}
              onDismiss={() => editing.say(null)}
            />
          ) : (
            <NoTemplate canManage={canManage} notice={editing.notice} onDismiss={() => editing.say(null)} />
          )}
        </div>
      )}
      {previewed && draft && (
        <PreviewDialog draft={draft} toolStatus={toolStatus} onClose={() => setPreviewed(false)} />
      )}
      {dialog}
    </>
  )
}

interface NoTemplateProps {
  canManage: boolean
  /** A file that couldn't be read, for one. */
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
  taken: readonly string[]
  onImported: (draft: TemplateDraft, notice: Notice) => void
  onRefused: (notice: Notice) => void
}

function ImportButton({ disabled, taken, onImported, onRefused }: ImportButtonProps) {
  const picker = useRef<HTMLInputElement>(null)
  const [importing, setImporting] = useState(false)
  // The template in the editor may be another one by the time the file is read.
  const done = useStable(({ draft, notice }: Awaited<ReturnType<typeof importTemplate>>) =>
    draft ? onImported(draft, notice) : onRefused(notice),
  )
  async function read(file: File) {
    setImporting(true)
    const imported = await importTemplate(file, taken)
    setImporting(false)
    done(imported)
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
          const file = target.files?.[0]
          // The same file can be picked again.
          target.value = ''
          if (file) void read(file)
        }}
      />
      <Button icon={Upload} loading={importing} disabled={disabled} onClick={() => picker.current?.click()}>
        Import template
      </Button>
    </>
  )
}

interface NewTemplateProps {
  /** The page has one blue button, and what is being edited comes first. */
  primary: boolean
  disabled: boolean
  onLinear: () => void
  onLoop: () => void
}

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
