// Finding contacts on the supports and on the proto face.
#pragma once

class bl_point_curve;
class blend_int;
class support_entity;

// The contact on the other support that lies in the same cross section; null when there is none. The spine may be null.
blend_int* find_matching_blend_int(blend_int* contact, support_entity* other, bl_point_curve const* spine);
