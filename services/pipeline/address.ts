// Repositories' addresses, as everybody in the workspace may see them.

/** Takes passwords and tokens out of an address: "https://ana:secret@host/x.git" becomes "https://host/x.git". */
export const withoutLogin = (address: string): string =>
  address
    .trim()
    .replace(/^(https?:\/\/)(?:[^/?#@:]*:[^/?#]*|[^/?#@:]{20,})@/i, '$1')
    .replace(/^(ssh:\/\/[^/?#@:]*):[^/?#]*@/i, '$1@')
