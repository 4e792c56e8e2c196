/** Everybody in the workspace reads the addresses of repositories: a password or a token in one is nobody's to see. */
export const withoutLogin = (address: string): string =>
  address
    .trim()
    .replace(/^(https?:\/\/)(?:[^/?#@:]*:[^/?#]*|[^/?#@:]{20,})@/i, '$1')
    .replace(/^(ssh:\/\/[^/?#@:]*):[^/?#]*@/i, '$1@')
