// What a client sends, while it arrives.

import { Refusal } from './refusal'

/** Passes on the parts of a request. When its client hangs up before the end, that is no failure of the server. */
export async function* arriving(body: AsyncIterable<Uint8Array> | null): AsyncGenerator<Uint8Array> {
  try {
    if (body) yield* body
  } catch {
    throw new Refusal('request_cut_off', 'The request broke off before its end.')
  }
}
