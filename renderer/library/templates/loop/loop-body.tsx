/** All that stands under the fields of a loop template: its phases, and beside them the loop that comes of them. */
import type { TemplateLoop } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import type { TemplateDraft } from '../../../projects/template-model'
import styles from './loop-body.module.css'
import { LoopPreview } from './loop-preview'
import { LoopSettingsFields } from './loop-settings'
import { PHASES_ID, PhaseList } from './phase-list'

export interface LoopBodyProps {
  draft: TemplateDraft
  editable: boolean
  toolStatus: ToolStatuses
  onChange: (draft: TemplateDraft) => void
}

export function LoopBody({ draft, editable, toolStatus, onChange }: LoopBodyProps) {
  const { loop, stages } = draft
  if (!loop) return null
  const change = (patch: Partial<TemplateLoop>) => onChange({ ...draft, loop: { ...loop, ...patch } })
  return (
    <div className={styles.frame}>
      <div className={styles.panes}>
        <PhaseList draft={draft} editable={editable} toolStatus={toolStatus} onChange={onChange} />
        <LoopPreview stages={stages} loop={loop} onEditRules={showPhases} className={styles.preview}>
          <LoopSettingsFields stages={stages} loop={loop} editable={editable} onChange={change} />
        </LoopPreview>
      </div>
    </div>
  )
}

/** Most rules are made there. Where the list is in sight already, a short frame shows what is meant. */
function showPhases() {
  const phases = document.getElementById(PHASES_ID)
  phases?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  phases?.animate(
    {
      outline: ['2px solid var(--color-accent-text)', '2px solid transparent'],
      outlineOffset: ['-2px', '-2px'],
    },
    { duration: 1200, easing: 'ease-in' },
  )
}
