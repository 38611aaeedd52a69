import {serveWork} from "../threads/work-thread.ts";
import {systemCode} from "./export-errors.ts";
import {lookAt, readFiles, readOn} from "./file-contents.ts";

const work = {lookAt, readFiles, readOn};

export type FileWork = typeof work;

// The system's own words for a failure name paths; they stay here.
serveWork(work, error => systemCode(error) ?? "EIO");
