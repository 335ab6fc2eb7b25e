/** A user in a USync query. Which fields are used depends on the query's protocols. */
export class USyncUser {
  id?: string
  lid?: string
  phone?: string
  username?: string
  /** The PIN that goes with the username. */
  usernameKey?: string
  type?: string
  /** The id of a bot's persona. */
  personaId?: string

  withId(id: string): this {
    this.id = id
    return this
  }

  withLid(lid: string): this {
    this.lid = lid
    return this
  }

  withPhone(phone: string): this {
    this.phone = phone
    return this
  }

  withUsername(username: string): this {
    this.username = username
    return this
  }

  withUsernameKey(usernameKey: string): this {
    this.usernameKey = usernameKey
    return this
  }

  withType(type: string): this {
    this.type = type
    return this
  }

  withPersonaId(personaId: string): this {
    this.personaId = personaId
    return this
  }
}
