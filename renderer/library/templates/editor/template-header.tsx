/** The template's name with a line of facts, and the buttons for the template as a whole. */
import { Copy, Download, Eye } from 'lucide-react'
import { useRef } from 'react'
import type { PipelineTemplate } from '../../../../main/session/records'
import type { TemplateDraft } from '../../../projects/template-model'
import { Button, cx, Pill } from '../../../ui/kit'
import { useRoomForWords } from '../../../ui/kit/frame/room-for-words'
import { loopOf, nameOf } from '../data/words'
import styles from './template-editor.module.css'

/**
 * The header decides nothing about storing: it derives from these values which buttons are shown
 * and enabled, and reports clicks.
 */
export interface TemplateHeaderProps {
  draft: TemplateDraft
  /** The template as it is stored. Null for a new one. */
  base: PipelineTemplate | null
  /** "Template · 10 stages · …" */
  meta: string
  editable: boolean
  /** Why nothing can be saved now. Null when it can. */
  saveBlock: string | null
  /**
   * Save needs this to be true. For export it only changes the hint, since the stored version can
   * be exported while there are changes.
   */
  dirty: boolean
  /**
   * One action at a time: the named one shows its progress on its own button, while the other
   * buttons that store, export or duplicate are disabled. Preview doesn't depend on it.
   */
  busy: 'save' | 'publish' | 'export' | null
  onSave: () => void
  onPublish: () => void
  onDuplicate: () => void
  onExport: () => void
  onPreview: () => void
}

export function TemplateHeader({
  draft,
  base,
  meta,
  editable,
  saveBlock,
  dirty,
  busy,
  onSave,
  onPublish,
  onDuplicate,
  onExport,
  onPreview,
}: TemplateHeaderProps) {
  // In a narrow window, the less important buttons lose their labels, so that the name has room.
  const titleLine = useRef<HTMLDivElement>(null)
  // The last argument picks the buttons that give way: Duplicate and Export by their ghost
  // variant, Preview by `data-yields`. Save and Publish match neither. A new button that should
  // give way needs one of the two marks.
  useRoomForWords(titleLine, 'h1', ':is([data-variant="ghost"], [data-yields])')

  // A template that was never saved has no `base` and counts as a draft, so it gets the pill as
  // well.
  const isDraft = base?.status !== 'published'
  // A new template has to be saved before it can be published. While Publish is shown it is the
  // primary button, and Save steps back to secondary.
  const canPublish = editable && base !== null && isDraft
  // Blocks Preview and Publish, but not Save: a template without stages can be stored as a draft.
  const isEmpty = !draft.stages.length
  // Leaves out the button's own action, which is shown by `loading` instead. While `busy` is
  // "save", this is false for "save" and true for "publish"; when nothing runs, it is false for
  // both.
  const isBusyWithOther = (action: typeof busy) => busy !== null && busy !== action
  const saveLabel = base ? 'Save changes' : 'Save template'
  // Shown only when there is a stored version and nothing blocks saving; otherwise the title of
  // the button tells why it is disabled.
  const exportHint = dirty
    ? 'Exports the saved version. Save first to include your changes.'
    : 'Save this template as a YAML file'

  // `saveBlock` disables Export, Save and Publish, and its text becomes their title, except that
  // Export without a stored template asks to save first. The heading and its untitled style both
  // go by the trimmed name, so a name of spaces shows the fallback in that style.
  return (
    <header className={styles.header}>
      <div ref={titleLine} className={styles.titleLine}>
        <h1 title={nameOf(draft)} className={cx(styles.title, !draft.name.trim() && styles.untitled)}>
          {nameOf(draft)}
        </h1>
        <span className={styles.pills}>
          {draft.isDefault && <Pill tone="accent">Default</Pill>}
          {loopOf(draft) && <Pill tone="success">Loop</Pill>}
          {isDraft && <Pill>Draft</Pill>}
        </span>
        <span className={styles.actions}>
          {editable && (
            <Button variant="ghost" icon={Copy} disabled={busy !== null} onClick={onDuplicate}>
              Duplicate
            </Button>
          )}
          <Button
            variant="ghost"
            icon={Download}
            loading={busy === 'export'}
            disabled={!base || saveBlock !== null || isBusyWithOther('export')}
            title={base ? (saveBlock ?? exportHint) : 'Save the template first to export it.'}
            onClick={onExport}
          >
            {busy === 'export' ? 'Exporting…' : 'Export YAML'}
          </Button>
          <Button data-yields icon={Eye} disabled={isEmpty} onClick={onPreview}>
            Preview as project
          </Button>
          {editable && (
            <Button
              variant={canPublish ? 'secondary' : 'primary'}
              loading={busy === 'save'}
              disabled={!dirty || isBusyWithOther('save') || saveBlock !== null}
              title={saveBlock ?? undefined}
              onClick={onSave}
            >
              {busy === 'save' ? 'Saving…' : saveLabel}
            </Button>
          )}
          {canPublish && (
            <Button
              variant="primary"
              loading={busy === 'publish'}
              disabled={isBusyWithOther('publish') || saveBlock !== null || isEmpty}
              title={saveBlock ?? (isEmpty ? 'Add a stage first' : 'Make it available for new projects')}
              onClick={onPublish}
            >
              {busy === 'publish' ? 'Publishing…' : 'Publish'}
            </Button>
          )}
        </span>
      </div>
      <p title={meta} className={styles.meta}>
        {meta}
      </p>
    </header>
  )
}
