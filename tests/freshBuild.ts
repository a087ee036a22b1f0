/** Whoever runs a single test of the application tests what is written now, not what was built last. */
export { buildIfChanged as setup } from '../scripts/buildIfChanged.ts'
