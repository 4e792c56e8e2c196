import { wordsMayPass } from '../../core/may-pass'

/** Whether a failure is the network's, and may pass by itself. */
export const isNetworkFailure = (message: string): boolean =>
  wordsMayPass(message, /network|time(?:d )?-?out/i)
