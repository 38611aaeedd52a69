import * as electron from "electron";
import {startShell} from "./app/start-shell.ts";

startShell(electron, {directory: import.meta.dirname});
