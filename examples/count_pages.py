"""Tells how many pages a file has: count_pages.py RESOURCE_FOLDER FILE [PASSWORD]"""
import sys
from ctypes import CDLL, CFUNCTYPE, c_char_p, c_int32, c_uint16, c_uint32, c_void_p, create_string_buffer

library = CDLL("libnimbrel.so")


def function(name, result, *arguments):
    found = getattr(library, name)
    found.restype, found.argtypes = result, arguments
    return found


start = function("CoreLibInit", c_int32, c_char_p)
push_frame = function("QCPushExceptionFrame", None, c_void_p, c_void_p)
pop_frame = function("QCPopExceptionFrame", None)
error_code = function("QCGetExceptionErrorCode", c_uint32)
error_text = function("QUGetErrorString", c_char_p, c_uint32, c_char_p, c_int32)
path_from = function("QUPathFromPlatformPath", c_void_p, c_char_p)
release_path = function("QUFileSysReleasePath", None, c_void_p, c_void_p)
open_document = function("QDDocOpenEx", c_void_p, c_void_p, c_void_p, c_void_p, c_char_p, c_uint16)
authorize = function("QDDocAuthorize", c_uint32, c_void_p, c_uint32, c_char_p)
count_pages = function("QDDocGetNumPages", c_int32, c_void_p)
close_document = function("QDDocClose", None, c_void_p)
REPAIR, OPEN = 1, 1  # QDOpenRepair, QDPermOpen

errors = []


@CFUNCTYPE(None, c_void_p, c_void_p)
def note_error(context, frame):
    """The failing call returns 0 or null after this."""
    errors.append(error_code())


class Frame:
    """Is around all calls that may fail. A callback has one of its own, or its errors would cross Python."""

    def __enter__(self):
        push_frame(None, note_error)

    def __exit__(self, *exception):
        pop_frame()


@CFUNCTYPE(c_uint16, c_void_p, c_char_p)
def unlock(document, password):
    with Frame():
        return authorize(document, OPEN, password) & OPEN


resources, file, *password = (argument.encode() for argument in sys.argv[1:])
if start(resources) != 0:
    sys.exit("The library does not start.")
with Frame():
    path = path_from(file)
    document = open_document(path, None, unlock, password[0] if password else b"", REPAIR)
    release_path(None, path)
    pages = count_pages(document)
    close_document(document)
if errors:
    message = create_string_buffer(256)
    sys.exit(error_text(errors[0], message, len(message)).decode())
print("Pages:", pages)
