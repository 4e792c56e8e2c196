// Which failures of an agent are a usage limit of the user's own subscription.

const LIMITS = [
  /\byou(?:['’]ve| have) hit your (?:\S+\s+){0,3}limit/i,
  /(?:usage|weekly|monthly) limit/i,
  /rate[ _-]?limit/i,
  /insufficient[ _-]?quota|quota[ _-]?exceeded|exceeded your current quota/i,
  /out of extra usage|credit balance is too low/i,
  /exhausted your (?:\S+\s+){0,2}quota/i,
  /RESOURCE_EXHAUSTED|resource has been exhausted/i,
  /limit\s*[·•]\s*resets/i,
  /\b429\b/,
]

/** What names the platform is the platform's own limit: another tool on the same models would not help. */
const PLATFORM = /\bplovin\b/i

export const isExternalAgentLimit = (error: string | null | undefined): boolean =>
  !!error && !PLATFORM.test(error) && LIMITS.some(words => words.test(error))
