// Answers that a test plans for a double of a web service, such as an error or a broken connection. Each is given once,
// to the next call that fits. Calls without a plan get the double's usual answer.

export interface Plans<Answer> {
  /**
   * `call` is the beginning of a call as the double's log shows it, or a pattern. Several answers are for as many
   * calls.
   */
  plan(call: string | RegExp, ...answers: Answer[]): void
  /** The answer planned for this call, which is used up then. Undefined: there is none. */
  take(call: string): Answer | undefined
}

export function makePlans<Answer>(): Plans<Answer> {
  const waiting: { call: string | RegExp; answer: Answer }[] = []
  return {
    plan: (call, ...answers) => void waiting.push(...answers.map(answer => ({ call, answer }))),
    take(madeCall) {
      const index = waiting.findIndex(({ call }) =>
        typeof call === 'string' ? madeCall.startsWith(call) : call.test(madeCall),
      )
      return index < 0 ? undefined : waiting.splice(index, 1)[0]?.answer
    },
  }
}
