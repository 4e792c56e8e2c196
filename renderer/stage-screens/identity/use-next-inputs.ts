/** What the next run of stage 03 will get: the brief and, for whoever has one, the user’s own brand. */
import { useState } from 'react'
import type { IdentityRequest, IdentityTask, Stage03View } from '../../../main/stages/design/identity/records'
import { draftTask, kitInputOf } from './brand/kit'
import { useBriefDraft, useKitDraft } from './drafts'

export type NextInputs = ReturnType<typeof useNextInputs>

export function useNextInputs(state: Stage03View) {
  const brief = useBriefDraft(state)
  const kit = useKitDraft(state)
  const [kitAsked, setKitAsked] = useState(false)

  const showKit = state.mode === 'brand_kit' || state.kit !== null || kitAsked || kit.changed
  const task: IdentityTask = showKit ? draftTask(kit.value) : 'directions'

  return {
    brief,
    kit,
    /** Whether the user has a brand, or has said that they may have one. */
    showKit,
    openKit: () => setKitAsked(true),
    /** What a run with these inputs would do. */
    task,
    /** The user has changed something that no run has had yet. */
    isChanged: brief.changed || kit.changed,
    request: (): IdentityRequest => ({
      brief: brief.value,
      kit: showKit ? kitInputOf(kit.value) : null,
    }),
    /** To be called when a run has begun with these inputs. */
    markSent() {
      brief.markSent()
      kit.markSent()
    },
  }
}
