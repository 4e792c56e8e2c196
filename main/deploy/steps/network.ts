/** Whether a failure is the network's, and may pass by itself. */
export const isNetworkFailure = (message: string): boolean =>
  /fetch failed|ECONN|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|socket hang up|network|time(?:d )?-?out/i.test(message)
