/** Which phase, task or fix is shown, and how the user picks another. Until they do, the screen follows the agent. */
import { useCallback, useState } from 'react'
import type { ReturnFixRound, Stage06View } from '../../../main/stages/build/phases/records'
import { focusFix } from './fixes/focus'
import { NOTHING_PICKED, type Picked, viewedOf } from './viewed'
import { phaseNumbered } from './words'

export type Viewing = ReturnType<typeof useViewed>

/** `fixes`: those that a later stage has asked for, as they stand now. */
export function useViewed(state: Stage06View, fixes: ReturnFixRound | null) {
  const { working, phase: standing } = state
  const [picked, setPicked] = useState<Picked>(NOTHING_PICKED)
  const [followsFixes, setFollowsFixes] = useState(true)
  const [pickedFix, setPickedFix] = useState<string | null>(null)

  const viewed = viewedOf(state, picked)
  // The phase that is shown until the user picks one: the agent works there, or was there last.
  const { homePhase } = viewed
  // Without any phase, an approved stage has nothing left to build either.
  const isHomePhaseMerged =
    homePhase === null ? standing === 'approved' : phaseNumbered(state, homePhase)?.status === 'merged'
  const isReturned = standing === 'returned'
  const showsFixes = followsFixes && isHomePhaseMerged && picked.phase === null
  const taskAtWork = working?.phase === viewed.phase?.number ? (working?.task ?? null) : null

  // These stay the same functions until the work moves on, so that tabs and rows that didn’t change aren’t drawn again.
  const pickPhase = useCallback(
    (phase: number) => {
      setPicked({ phase: phase === homePhase ? null : phase, task: null })
      setFollowsFixes(false)
    },
    [homePhase],
  )
  const pickTask = useCallback(
    (task: string) => setPicked(last => ({ ...last, task: task === taskAtWork ? null : task })),
    [taskAtWork],
  )
  return {
    ...viewed,
    isHomePhaseMerged,
    /** The stage was sent back, and the fixes that are made for it are shown together. */
    isFixRoundShown: isReturned && (showsFixes || !fixes?.tasks.length),
    /** The single fix that is shown in place of a phase. */
    fixTask: showsFixes && !working && !isReturned ? focusFix(fixes?.tasks ?? [], pickedFix) : null,
    pickPhase,
    pickTask,
    pickFix(task: string) {
      setPicked(NOTHING_PICKED)
      setFollowsFixes(true)
      setPickedFix(task)
    },
    /** While the user writes about the shown task, the screen stays with it, also when the agent begins another. */
    stayWithTask(isWriting: boolean) {
      // Without a picked task, the screen goes along to whatever the agent does next.
      const task = isWriting || !viewed.isInFocus ? (viewed.task?.vaskId ?? null) : null
      setPicked(last => (last.task === task ? last : { ...last, task }))
    },
    /** Lets the screen follow the agent again. */
    goBack: () => setPicked(NOTHING_PICKED),
  }
}
