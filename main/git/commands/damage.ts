// Remembers which repositories have lost some of git's own files, through a power cut or a dying disk. Every git command
// fails there until the repository is cloned anew.

/** What git prints when it meets such a file. */
const DAMAGE_MESSAGE =
  /object file .+ is empty|loose object .+ is corrupt|object corrupt or missing|unable to read (?:tree|sha1 file)|index file (?:corrupt|smaller than expected)|branch appears to be broken/

/** What people read as the reason of a failed command. */
export const DAMAGE_REASON =
  'the checkout’s history is damaged, as a power cut does it. Try again: Plovin then clones the repository anew and keeps the old folder beside it'

const damagedRepositories = new Set<string>()

/** Lines from the remote don't count: they are about its own repository. */
export const tellsDamage = (output: string): boolean =>
  DAMAGE_MESSAGE.test(output.replace(/^remote: .*$/gm, ''))

/** `repository` is git's own folder, as "…/.git". */
export const noteDamage = (repository: string): unknown => damagedRepositories.add(repository)

/** Whether damage was noted there. Answers true only once, since whoever asks then repairs it. */
export const takeDamageNote = (repository: string): boolean => damagedRepositories.delete(repository)
