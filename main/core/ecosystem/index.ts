export { clearAccountData, setupEcosystemState } from './publish'
export { LINK_SCHEME } from './status'
