/** What the user looks at. Until they pick something, the screen follows the agent. */
import { useCallback, useState } from 'react'
import type { ReturnFixRound, Stage06View } from '../../../main/stages/build/phases/records'
import { focusFix } from './fixes/focus'
import { NOTHING_PICKED, type Picked, viewedOf } from './viewed'
import { phaseNumbered } from './words'

export type Viewing = ReturnType<typeof useViewed>

/** `fixes` as they stand now. */
export function useViewed(state: Stage06View, fixes: ReturnFixRound | null) {
  const { working, phase: standing } = state
  const [picked, setPicked] = useState<Picked>(NOTHING_PICKED)
  const [followsFixes, setFollowsFixes] = useState(true)
  const [pickedFix, setPickedFix] = useState<string | null>(null)

  const viewed = viewedOf(state, picked)
  const { home } = viewed
  // Nothing is left to be built where the stage was approved without any phase.
  const homeMerged = home === null ? standing === 'approved' : phaseNumbered(state, home)?.status === 'merged'
  const returned = standing === 'returned'
  const onFixes = followsFixes && homeMerged && picked.phase === null
  const atWork = working?.phase === viewed.phase?.number ? (working?.task ?? null) : null

  // The same functions until the work moves on: tabs and lines that didn’t change aren’t drawn again.
  const pickPhase = useCallback(
    (phase: number) => {
      setPicked({ phase: phase === home ? null : phase, task: null })
      setFollowsFixes(false)
    },
    [home],
  )
  const pickTask = useCallback(
    (task: string) => setPicked(last => ({ ...last, task: task === atWork ? null : task })),
    [atWork],
  )
  return {
    ...viewed,
    /** Everything of the phase where the work is has been merged. */
    homeMerged,
    /** The round of fixes that a later stage has asked for, until the user looks at a phase. */
    onRound: returned && (onFixes || !fixes?.tasks.length),
    /** One of these fixes: it has the screen once everything is merged, until the user looks at a phase. */
    fixTask: onFixes && !working && !returned ? focusFix(fixes?.tasks ?? [], pickedFix) : null,
    pickPhase,
    pickTask,
    pickFix(task: string) {
      setPicked(NOTHING_PICKED)
      setFollowsFixes(true)
      setPickedFix(task)
    },
    /** While the user writes about the task on show, the screen stays with it. */
    stayWithTask(writes: boolean) {
      const task = writes || !viewed.inFocus ? (viewed.task?.vaskId ?? null) : null
      setPicked(last => (last.task === task ? last : { ...last, task }))
    },
    /** To where the work is. */
    goBack: () => setPicked(NOTHING_PICKED),
  }
}
