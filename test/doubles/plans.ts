// Answers that a test plans for a double: each is given once, in their order, before the double's own.

export interface Plans<Answer> {
  /** `call` is the beginning of a call as the log shows it, or a pattern. */
  plan(call: string | RegExp, ...answers: Answer[]): void
  take(call: string): Answer | undefined
}

export function makePlans<Answer>(): Plans<Answer> {
  const planned: { call: string | RegExp; answer: Answer }[] = []
  return {
    plan: (call, ...answers) => void planned.push(...answers.map(answer => ({ call, answer }))),
    take(made) {
      const at = planned.findIndex(({ call }) =>
        typeof call === 'string' ? made.startsWith(call) : call.test(made),
      )
      return at < 0 ? undefined : planned.splice(at, 1)[0]?.answer
    },
  }
}
