/** Whether a person still has the welcome before them on this computer, and how far they have come. */
import { useEffect, useState } from 'react'
import type { OnboardingState } from '../../../main/pipeline/onboarding/state'
import { fresh } from './steps'

interface Onboarding {
  status: 'loading' | 'wizard' | 'done'
  state: OnboardingState
  /** Shows this state at once, and goes on with it even when it can't be written to the disk. */
  save: (next: OnboardingState) => void
}

interface LoadedState {
  /** Whose state it is: after somebody else has signed in, it counts as not loaded. */
  userId: string | null
  /** Null while it is read; undefined when it can't be, and the person goes on without the welcome. */
  state: OnboardingState | null | undefined
}

const bridge = () => window.plovin?.onboarding

const readOrBegin = async (userId: string): Promise<OnboardingState> =>
  (await bridge()!.get(userId)) ?? fresh()

const writeToDisk = (userId: string, state: OnboardingState) =>
  bridge()
    ?.save(userId, state)
    .catch(() => {})

function statusOf(state: LoadedState['state']): Onboarding['status'] {
  if (state === null) return 'loading'
  if (state === undefined || state.finishedAt) return 'done'
  return 'wizard'
}

export function useOnboarding(userId: string | null): Onboarding {
  const [loaded, setLoaded] = useState<LoadedState>({ userId: null, state: null })

  useEffect(() => {
    if (!userId) return
    let isCurrentUser = true
    const show = (state: OnboardingState | undefined) => {
      if (isCurrentUser) setLoaded({ userId, state })
    }
    readOrBegin(userId).then(show, () => show(undefined))
    return () => {
      isCurrentUser = false
    }
  }, [userId])

  const state = loaded.userId === userId ? loaded.state : null
  return {
    status: statusOf(state),
    state: state ?? fresh(),
    save(next) {
      setLoaded({ userId, state: next })
      if (userId) void writeToDisk(userId, next)
    },
  }
}
