import type { Hono } from 'hono';
import type { Service } from '../service.ts';
import { addPeople } from './people.ts';
import { addRoles } from './roles.ts';
import { SamplePerson, type Sample } from './samplePerson.ts';
import { addWorks } from './works.ts';

/*
 * The small community that an empty database starts with. Samples go through the endpoints, like the app does. They run
 * in this order, and each can use what earlier ones have created.
 */
const samples: readonly Sample[] = [addPeople, addWorks, addRoles];

/** Fills an empty database, or leaves it empty if anything fails. Nobody else may use the service meanwhile. */
export async function addSamples(service: Service, site: Hono): Promise<void> {
  const { store } = service;
  if (store.get('select 1 from users limit 1')) return;
  const people = new Map<string, SamplePerson>();
  const person = (nickname: string) => {
    const known = people.get(nickname) ?? new SamplePerson(service, site, nickname);
    people.set(nickname, known);
    return known;
  };
  store.run('begin immediate');
  try {
    for (const add of samples) await add({ service, person });
    for (const { id } of people.values()) service.sessions.endAll(id);
    store.run('commit');
  } catch (error) {
    store.rollBack();
    console.error('The samples could not be added:', error);
  }
}
