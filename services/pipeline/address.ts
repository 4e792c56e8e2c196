// Repositories' addresses, as everybody in the workspace may see them.

/**
 * Takes passwords and tokens out of an address: "https://ana:secret@host/x.git" becomes "https://host/x.git". A user name without a
 * password stays, unless it has 20 characters or more: then it is taken for a token.
 */
export const withoutLogin = (address: string): string =>
  address
    .trim()
    .replace(/^(https?:\/\/)(?:[^/?#@:]*:[^/?#]*|[^/?#@:]{20,})@/i, '$1')
    .replace(/^(ssh:\/\/[^/?#@:]*):[^/?#]*@/i, '$1@')
