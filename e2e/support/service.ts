import {onTestFinished} from "vitest";
import {createService, type ServiceOptions, type StandInService} from "#standins/service/service.ts";

/** Starts a service on a free port and stops it when the test ends. */
export async function startService(options: ServiceOptions = {}): Promise<StandInService> {
  const service = createService(options);
  await service.start();
  onTestFinished(service.stop);
  return service;
}

/** Points the desktop app at this service. It must also trust `service.certificate()`. */
export function serviceEnvironment(service: StandInService): Record<string, string> {
  return {KIVO_API_URL: service.address(), KIVO_COLLAB_URL: service.collaborationAddress()};
}
