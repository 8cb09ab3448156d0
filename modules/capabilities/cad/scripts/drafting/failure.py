"""Messages about a drawing, in the form that the host's parsers accept."""

MAX_LISTED = 200


class CadFailure(Exception):
    """Ends the work with a message on which the user or the agent can act. `findings` lists the individual causes."""

    def __init__(self, message, code="cad.failed", findings=()):
        super().__init__(message)
        self.code = code
        self.findings = list(findings)

    def diagnostics(self):
        return [finding(self.code, str(self), "error"), *self.findings][:MAX_LISTED]


def finding(code, message, severity="warning", entity=None, handle=None, layer=None, details=None):
    """Creates one diagnostic. If an entity is given, its handle and its layer are added."""
    record = {"code": code, "severity": severity, "message": shorten(message, 2_000)}
    if entity is not None:
        from .entities import layer_of

        handle, layer = entity.dxf.handle, layer or layer_of(entity)
    if handle:
        record["entityHandle"] = shorten(handle, 16)
    if layer:
        record["layer"] = shorten(layer, 255)
    if details:
        record["details"] = details
    return record


def shorten(text, limit):
    """Shortens the text to this many UTF-16 units, which is how its readers count, and removes damaged characters."""
    text = str(text).encode("utf-8", "replace").decode("utf-8").strip()
    units = text.encode("utf-16-le")
    if len(units) <= 2 * limit:
        return text
    return units[: 2 * limit - 2].decode("utf-16-le", "ignore") + "…"


def counted(number, singular, plural=None):
    return f"{number:,} {singular if number == 1 else plural or singular + 's'}"
