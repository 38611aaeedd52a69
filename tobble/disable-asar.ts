/**
 * The app runs the CLI in Electron's Node mode, where `fs` treats every `*.asar` file as a folder. The variable
 * ELECTRON_NO_ASAR would also reach Git's credential helper, which is inside app.asar.
 */
process.noAsar = true;
