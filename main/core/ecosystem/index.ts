// The status file by which the maker's other applications know this one.

export { clearAccountData, setupEcosystemState } from './publish'
export { LINK_SCHEME } from './status'
