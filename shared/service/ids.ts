import * as z from "zod/mini";
import {id} from "./lenient.ts";

/** The ids that the service assigns to rooms, threads, users and sign-in sessions. Safe as a URL path segment. */
export const SERVICE_ID = /^[A-Za-z0-9_-]{1,128}$/;
export const serviceId = z.string().check(z.regex(SERVICE_ID));
/** A `serviceId` in one of the service's responses, where it may be a number. */
export const sentServiceId = z.pipe(id, serviceId);

/** In either letter case. */
export const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
