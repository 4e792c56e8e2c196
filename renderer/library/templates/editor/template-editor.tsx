/** The template in the editor: its buttons, its name and settings, and its stages or its loop. It stores nothing itself. */
import type { PipelineTemplate } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import type { TemplateDraft } from '../../../projects/template-model'
import { Button, InlineAlert } from '../../../ui/kit'
import type { Notice } from '../data/editing'
import { loopOf } from '../data/words'
import { LoopBody } from '../loop'
import { StageTable } from './stage-table'
import styles from './template-editor.module.css'
import { TemplateFields } from './template-fields'
import { TemplateHeader, type TemplateHeaderProps } from './template-header'

/**
 * Taking over the header's props lets the editor pass them on as a group. A new prop of the header
 * then needs no change here, as long as its name differs from the ones below.
 */
interface TemplateEditorProps extends TemplateHeaderProps {
  notice: Notice | null
  otherTemplates: readonly PipelineTemplate[]
  toolStatus: ToolStatuses
  onChange: (draft: TemplateDraft) => void
  /** Shows what is stored in place of the user's changes. */
  onReload: () => void
  /** Closes the notice. */
  onDismiss: () => void
}

/**
 * Whatever isn't named in this list collects in `header` and goes to `TemplateHeader` as it is.
 * `onChange` is shared by the fields and the body, so each of them must send back a whole draft
 * that keeps the parts it doesn't edit.
 */
export function TemplateEditor({
  notice,
  otherTemplates,
  toolStatus,
  onChange,
  onReload,
  onDismiss,
  ...header
}: TemplateEditorProps) {
  // Read from the group instead of being taken out in the parameter list, because the header needs
  // both as well.
  const { draft, editable } = header
  // What the loop and the table have in common. `loopOf` decides between them, so a draft that has
  // a `loop` but whose kind isn't "loop" gets the table.
  const bodyProps = { draft, editable, toolStatus, onChange }
  return (
    <section aria-label="Template" className={styles.editor}>
      <div className={styles.top}>
        <TemplateHeader {...header} />
        {notice && (
          <InlineAlert
            tone={notice.tone}
            actions={
              notice.conflict && (
                <Button size="sm" onClick={onReload}>
                  Reload
                </Button>
              )
            }
            onDismiss={onDismiss}
          >
            {notice.text}
          </InlineAlert>
        )}
        <TemplateFields draft={draft} base={header.base} editable={editable} onChange={onChange} />
      </div>
      {loopOf(draft) ? (
        <LoopBody {...bodyProps} />
      ) : (
        <StageTable {...bodyProps} otherTemplates={otherTemplates} />
      )}
    </section>
  )
}
