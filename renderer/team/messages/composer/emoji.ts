/** The few that are used most among people who build something. */
export const EMOJI = [
  ...['👍', '🙌', '🎉', '✅', '🚀', '👀'],
  ...['🙏', '😄', '😅', '🤔', '🔥', '💡'],
  ...['\u26a0\ufe0f', '❌', '🐛', '📌', '⏳', '💬'],
  ...['\u2764\ufe0f', '👏', '😬', '🤝', '☕', '🎯'],
] as const
