/** For a service that has to be built after one that uses it. Whoever asks before it is there has an error, not half a program. */
export interface Later<Service> {
  (): Service;
  /** Once. */
  arrive(service: Service): void;
}

export function createLater<Service>(name: string): Later<Service> {
  let found: { service: Service } | undefined;
  const later = () => {
    if (!found) throw new Error(`${name}: asked for before they were built`);
    return found.service;
  };
  return Object.assign(later, { arrive: (service: Service) => void (found = { service }) });
}
