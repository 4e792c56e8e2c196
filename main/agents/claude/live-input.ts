// The messages that a user sends to Claude Code while it works. Its input stays open until it has read all of them.

/** After an answer, Claude Code may begin with a message that it hasn't read yet. When it stays silent for so long, it won't. */
const QUIET_MS = 30_000

export interface LiveInput {
  open(write: (text: string) => void, close: () => void): void
  /** To call when Claude Code has read one of the messages. */
  noteRead(): void
  /** To call when something happens that shows the agent at work. */
  noteActivity(): void
  /** To call when the agent has answered. `finished` is called once it has read every message, or won't read any more. */
  noteAnswer(failed: boolean, finished: () => void): void
  close(): void
}

/** `onSay` gets the function that sends a message, and null once Claude Code has stopped listening. */
export function liveInput(
  prompt: string,
  onSay: (say: ((text: string) => boolean) | null) => void,
): LiveInput {
  let input: { write: (text: string) => void; close: () => void } | null = null
  let messagesSent = 0
  let messagesRead = 0
  let quietTimer: NodeJS.Timeout | undefined

  const say = (text: string) => {
    if (!input) return false
    messagesSent++
    input.write(`${JSON.stringify({ type: 'user', message: { role: 'user', content: text } })}\n`)
    return true
  }
  const close = () => {
    clearTimeout(quietTimer)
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
    noteRead: () => void messagesRead++,
    noteActivity: () => clearTimeout(quietTimer),
    noteAnswer(failed, finished) {
      const end = () => {
        close()
        finished()
      }
      // A version of Claude Code that tells of no message that it reads isn't waited for.
      if (failed || !messagesRead || messagesRead >= messagesSent) end()
      else quietTimer = setTimeout(end, QUIET_MS).unref()
    },
    close,
  }
}
