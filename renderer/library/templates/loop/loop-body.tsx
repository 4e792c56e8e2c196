/** All that stands under the fields of a loop template: its phases, and beside them the loop that comes of them. */

import { useDeferredValue } from 'react'
import type { TemplateLoop } from '../../../../main/session/records'
import { useStable } from '../../../ui/data'
import styles from './loop-body.module.css'
import { LoopPreview } from './loop-preview'
import { LoopSettingsFields } from './loop-settings'
import type { LoopBodyProps } from './phase-list'
import { PHASES_ID, PhaseList } from './phase-list'

export function LoopBody({ draft, editable, toolStatus, onChange }: LoopBodyProps) {
  const change = useStable((patch: Partial<TemplateLoop>) => {
    if (draft.loop) onChange({ ...draft, loop: { ...draft.loop, ...patch } })
  })
  // The picture follows what is typed when there is time.
  const drawn = useDeferredValue(draft)
  const { loop, stages } = draft
  if (!loop) return null
  return (
    <div className={styles.frame}>
      <div className={styles.panes}>
        <PhaseList draft={draft} editable={editable} toolStatus={toolStatus} onChange={onChange} />
        <LoopPreview
          stages={drawn.stages}
          loop={drawn.loop ?? loop}
          onEditRules={editable ? showPhases : null}
          className={styles.preview}
        >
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
