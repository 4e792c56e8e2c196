/** The part of the editor that only loop templates have: their phases, and beside them a picture of the loop. */

import { useDeferredValue } from 'react'
import type { TemplateLoop } from '../../../../main/session/records'
import { useStable } from '../../../ui/data'
import styles from './loop-body.module.css'
import { LoopPreview } from './loop-preview'
import { LoopSettingsFields } from './loop-settings'
import type { LoopBodyProps } from './phase-list'
import { PHASES_ID, PhaseList } from './phase-list'

export function LoopBody({ draft, editable, toolStatus, onChange }: LoopBodyProps) {
  const patchLoop = useStable((patch: Partial<TemplateLoop>) => {
    if (draft.loop) onChange({ ...draft, loop: { ...draft.loop, ...patch } })
  })
  // While the user types, the picture is only drawn again when there is time.
  const previewedDraft = useDeferredValue(draft)
  const { loop, stages } = draft
  if (!loop) return null
  return (
    <div className={styles.frame}>
      <div className={styles.panes}>
        <PhaseList draft={draft} editable={editable} toolStatus={toolStatus} onChange={onChange} />
        <LoopPreview
          stages={previewedDraft.stages}
          loop={previewedDraft.loop ?? loop}
          onEditRules={editable ? showPhases : null}
          className={styles.preview}
        >
          <LoopSettingsFields stages={stages} loop={loop} editable={editable} onChange={patchLoop} />
        </LoopPreview>
      </div>
    </div>
  )
}

/** Leads to the list of phases, where most rules are made. When it is in sight already, a short flash points at it. */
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
