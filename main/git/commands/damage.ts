// Knows which repositories have lost a part of themselves, as a power cut or a dying disk does it: git fails there, whatever
// is tried, until there is a new clone.

const DAMAGED =
  /object file .+ is empty|loose object .+ is corrupt|object corrupt or missing|unable to read (?:tree|sha1 file)|index file (?:corrupt|smaller than expected)|branch appears to be broken/

export const DAMAGE =
  'the checkout’s history is damaged, as a power cut does it. Try again: Plovin then clones the repository anew and keeps the old folder beside it'

const damagedRepositories = new Set<string>()

/** What the other end says is about its own repository. */
export const tellsDamage = (output: string): boolean => DAMAGED.test(output.replace(/^remote: .*$/gm, ''))

/** `repository` is git's own folder. */
export const noteDamage = (repository: string): unknown => damagedRepositories.add(repository)

/** Asks once: whoever does looks into it. */
export const takeDamageNote = (repository: string): boolean => damagedRepositories.delete(repository)
