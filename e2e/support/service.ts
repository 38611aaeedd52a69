import {onTestFinished} from "vitest";
import {createService, type ServiceOptions, type StandInService} from "#standins/service/service.ts";

/** A service of its own for one journey, on free ports, that ends with the test. */
export async function startService(options: ServiceOptions = {}): Promise<StandInService> {
  const service = createService(options);
  await service.start();
  onTestFinished(service.stop);
  return service;
}

/** Where the desktop program finds this service; it also needs to trust `service.certificate()`. */
export function serviceEnvironment(service: StandInService): Record<string, string> {
  return {KIVO_API_URL: service.address(), KIVO_COLLAB_URL: service.collaborationAddress()};
}
