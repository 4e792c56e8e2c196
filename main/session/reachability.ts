// How requests to the services fare: every client says so here, and the connectivity monitor hears it.

type Hear = (outcome: 'answered' | 'no_answer') => void

let hear: Hear = () => {}

export function watchRequests(listener: Hear): void {
  hear = listener
}

/** Any answer counts, also a refusal. */
export const reportReachable = (): void => hear('answered')

export const reportNetworkError = (): void => hear('no_answer')
