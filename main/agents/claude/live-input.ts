// The messages that a user sends to Claude Code while it works. Its input stays open until it has read all of them.

const QUIET_MS = 30_000

interface LiveInput {
  open(write: (text: string) => void, close: () => void): void
  /** Claude Code has read one of the messages. */
  read(): void
  /** Something happens: the agent is still busy. */
  stir(): void
  /** The agent has answered. `finished` is called when nothing is left for it to do. */
  answered(failed: boolean, finished: () => void): void
  close(): void
}

export function liveInput(
  prompt: string,
  onSay: (say: ((text: string) => boolean) | null) => void,
): LiveInput {
  let input: { write: (text: string) => void; close: () => void } | null = null
  let messagesSent = 0
  let messagesRead = 0
  let quiet: NodeJS.Timeout | undefined
  const say = (text: string) => {
    if (!input) return false
    messagesSent++
    input.write(`${JSON.stringify({ type: 'user', message: { role: 'user', content: text } })}\n`)
    return true
  }
  const close = () => {
    clearTimeout(quiet)
    if (!input) return
    const { close: end } = input
    input = null
    end()
    onSay(null)
  }
  return {
    open(write, end) {
      input = { write, close: end }
      say(prompt)
      onSay(say)
    },
    read: () => void messagesRead++,
    stir: () => clearTimeout(quiet),
    answered(failed, finished) {
      const end = () => {
        close()
        finished()
      }
      if (failed || !messagesRead || messagesRead >= messagesSent) end()
      else quiet = setTimeout(end, QUIET_MS).unref()
    },
    close,
  }
}
