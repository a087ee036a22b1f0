/**
 * The test runner ends its workers by a signal. This makes it a proper exit, at which programs that a test left running
 * end too.
 */
process.once('SIGTERM', () => process.exit())
