/**
 * The emoji that the composer offers. Two of them, ⚠ and ❤, are written as codes: \ufe0f asks for the colored form, and couldn't be seen
 * here.
 */
export const EMOJI = [
  '👍',
  '🙌',
  '🎉',
  '✅',
  '🚀',
  '👀',
  '🙏',
  '😄',
  '😅',
  '🤔',
  '🔥',
  '💡',
  '\u26a0\ufe0f',
  '❌',
  '🐛',
  '📌',
  '⏳',
  '💬',
  '\u2764\ufe0f',
  '👏',
  '😬',
  '🤝',
  '☕',
  '🎯',
] as const
