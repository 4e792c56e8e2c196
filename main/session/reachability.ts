// Whether requests to the services get an answer: every client reports it here, and the connectivity monitor listens.

type Listener = (outcome: 'answered' | 'no_answer') => void

let tellMonitor: Listener = () => {}

export function watchRequests(listener: Listener): void {
  tellMonitor = listener
}

/** For any answer, also a refusal. */
export const reportReachable = (): void => tellMonitor('answered')

export const reportNetworkError = (): void => tellMonitor('no_answer')
